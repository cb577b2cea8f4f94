import type { ReactNode } from "react";
import { Button } from "../../ui/button.tsx";

interface EveryoneWarningProps {
  children: ReactNode;
  /** The confirmation connects the bot at once, and that is under way. */
  connecting?: boolean;
  onCancel: () => void;
  onConfirm: () => void;
}

/** Asks before an agent is opened to every sender. */
export function EveryoneWarning({
  children,
  connecting,
  onCancel,
  onConfirm,
}: EveryoneWarningProps) {
  return (
    <div className="flex flex-col gap-3 rounded-control bg-warn-soft p-3 ring-1 ring-warn/25 ring-inset">
      <div role="alert" className="text-ui text-warn">
        {children}
      </div>
      <div className="flex flex-wrap gap-2">
        <Button size="small" onClick={onCancel}>
          Cancel
        </Button>
        <Button size="small" disabled={connecting} onClick={onConfirm}>
          {connecting ? "Connecting…" : "I understand, allow everyone"}
        </Button>
      </div>
    </div>
  );
}
