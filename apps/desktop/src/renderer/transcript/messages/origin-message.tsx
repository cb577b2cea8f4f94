import { AlarmClock, CalendarClock, Info, type LucideIcon, Target } from "lucide-react";
import type { OriginDetail } from "../../../shared/conversations.ts";
import { Disclosure } from "../disclosure.tsx";
import { MutedRow } from "./muted-row.tsx";
import { originLabel } from "./origin-detail.ts";

/** Their text is an instruction that nobody needs to read again. */
const RUNS: ReadonlyMap<string, LucideIcon> = new Map([
  ["routine", CalendarClock],
  ["wake", AlarmClock],
  ["goal", Target],
]);

interface OriginMessageProps {
  origin: string;
  detail: OriginDetail | undefined;
  text: string;
  /** The run found nothing to tell. */
  isQuiet: boolean;
}

/** A run that a routine, a goal or a wake-up started. */
export function OriginMessage({ origin, detail, text, isQuiet }: OriginMessageProps) {
  const label = originLabel(origin, detail);
  return (
    <MutedRow icon={RUNS.get(origin) ?? Info}>
      {isQuiet ? `${label} · No update` : label}
      {!RUNS.has(origin) && text && <p dir="auto">{text}</p>}
      {RUNS.has(origin) && !isQuiet && <Disclosure what="instruction">{text}</Disclosure>}
    </MutedRow>
  );
}
