import { type ReactNode, useEffect, useRef } from "react";
import { focusIfLost } from "../../hands/use-focus-after.ts";
import { Badge } from "../../ui/badge.tsx";
import { Button } from "../../ui/button.tsx";
import { FailureNotice } from "../../ui/failure-notice.tsx";
import { FoldingCard } from "../../ui/folding-card.tsx";
import type { CardPlace } from "./card-place.ts";
import type { CardDraft } from "./use-card-draft.ts";

interface ConfigCardProps {
  place: CardPlace;
  title: ReactNode;
  summary: string;
  /** The body shows it; while the card is closed it takes the place of the summary. */
  error: string | null;
  actions?: ReactNode;
  children: ReactNode;
}

export function ConfigCard({ place, summary, error, ...content }: ConfigCardProps) {
  const { open, onOpenChange } = place;
  const card = useRef<HTMLDivElement>(null);
  useEffect(() => {
    if (!open) return;
    // The card that was open before still has its body, and its going moves this one.
    queueMicrotask(() => card.current?.scrollIntoView({ block: "nearest" }));
    // Save and Cancel go with the body, and the focus would go with them.
    return () => focusIfLost(card.current?.querySelector("button"));
  }, [open]);

  const missed = error && !open && (
    <span role="alert" className="text-bad">
      {error}
    </span>
  );
  return (
    <div ref={card}>
      <FoldingCard
        open={open}
        onOpenChange={onOpenChange}
        summary={missed || summary}
        {...content}
      />
    </div>
  );
}

interface DraftCardProps extends Omit<ConfigCardProps, "place" | "error"> {
  card: CardDraft;
  onSave: () => void;
  cancel?: boolean;
}

/** A card that saves only on its Save button. */
export function DraftCard({
  card,
  title,
  onSave,
  cancel = true,
  children,
  ...header
}: DraftCardProps) {
  const heading = (
    <>
      {title}
      {card.isEdited && (card.summarisesDraft || !card.open) && (
        <Badge tone="warn">Not saved</Badge>
      )}
    </>
  );
  return (
    <ConfigCard place={card} error={card.error} title={heading} {...header}>
      {children}
      <FailureNotice>{card.error}</FailureNotice>
      <div className="flex justify-end gap-2">
        {cancel && (
          <Button disabled={card.saving} onClick={card.cancel}>
            Cancel
          </Button>
        )}
        <Button look="primary" busy={card.saving} onClick={onSave}>
          {card.saving ? "Saving..." : "Save"}
        </Button>
      </div>
    </ConfigCard>
  );
}

export const CardNote = ({ children }: { children: ReactNode }) => (
  <p className="text-ink-faint text-small">{children}</p>
);
