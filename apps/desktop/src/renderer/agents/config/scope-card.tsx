import type { KeyboardEvent, ReactNode } from "react";
import { Chip } from "../../ui/badge.tsx";
import { FailureNotice } from "../../ui/failure-notice.tsx";
import { linkClass } from "../../ui/link-button.tsx";
import { ReadFailure, Reading } from "../../ui/read-state.tsx";
import { Select, type SelectOption } from "../../ui/select.tsx";
import type { CardPlace } from "./card-place.ts";
import { ConfigCard } from "./config-card.tsx";
import type { Assignments } from "./use-assignments.ts";

/** What the HQ has of a kind, for the agent to be given some. */
interface Pool {
  readonly options: readonly SelectOption[];
  readonly loaded: boolean;
  readonly error: string | null;
  readonly load: () => void;
}

interface ScopeCardProps {
  place: CardPlace;
  title: string;
  summary: string;
  assigned: Assignments;
  chipOf: (entry: string) => { text: string; icon?: ReactNode; removeLabel: string };
  /** What it means that nothing is assigned. */
  meaning?: ReactNode;
  pool: Pool;
  placeholder: string;
  /** Stands in place of the drop-down when that would be empty. */
  nothingToOffer: ReactNode;
}

/** Entries as chips, and the others in a drop-down. Every change is saved at once. */
export function ScopeCard({
  assigned: { list, error, change },
  chipOf,
  meaning,
  pool,
  placeholder,
  nothingToOffer,
  ...frame
}: ScopeCardProps) {
  const entries = list ?? [];
  const offered = pool.options.filter(({ value }) => !entries.includes(value));
  return (
    <ConfigCard error={error} {...frame}>
      <FailureNotice>{error}</FailureNotice>
      {entries.length === 0 ? (
        meaning
      ) : (
        <ul className="flex flex-wrap gap-1.5">
          {entries.map((entry) => {
            const { text, icon, removeLabel } = chipOf(entry);
            const onClick = () => change({ entry, assigns: false });
            return (
              <li key={entry} className="max-w-full">
                <Chip icon={icon} remove={{ label: removeLabel, onClick }}>
                  {text}
                </Chip>
              </li>
            );
          })}
        </ul>
      )}
      {offered.length > 0 ? (
        <Select
          compact
          labelHidden
          label={placeholder}
          className="max-w-xs"
          value=""
          options={[{ value: "", label: placeholder, disabled: true }, ...offered]}
          onKeyDown={openInsteadOfChoosing}
          onChange={(entry) => change({ entry, assigns: true })}
        />
      ) : pool.loaded ? (
        nothingToOffer
      ) : pool.error === null ? (
        <Reading>Loading…</Reading>
      ) : (
        <ReadFailure onRetry={pool.load}>{pool.error}</ReadFailure>
      )}
    </ConfigCard>
  );
}

const STEPPING_KEYS = /^(Arrow.+|Home|End|Page.+|\S)$/;

/** On a closed drop-down these keys choose an entry unseen, and here a choice is saved at once. */
function openInsteadOfChoosing(event: KeyboardEvent<HTMLSelectElement>) {
  if (event.ctrlKey || event.metaKey || event.altKey || !STEPPING_KEYS.test(event.key)) return;
  event.preventDefault();
  event.currentTarget.showPicker();
}

/** There are none of a kind yet, and the settings page where they come from. */
export function GetSomeFirst({ text, link, page }: { text: string; link: string; page: string }) {
  return (
    <p className="text-ink-muted">
      {text}{" "}
      <a href={`#/settings/${page}`} className={linkClass}>
        {link}
      </a>{" "}
      first.
    </p>
  );
}
