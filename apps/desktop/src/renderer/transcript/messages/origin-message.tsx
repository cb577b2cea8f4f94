import { AlarmClock, CalendarClock, Info, type LucideIcon, Target } from "lucide-react";
import type { OriginDetail } from "../../../shared/conversations.ts";
import { Disclosure } from "../disclosure.tsx";
import { MutedRow } from "./muted-row.tsx";
import { type OriginRow, originRow } from "./origin-detail.ts";

const icons: Readonly<Record<OriginRow["kind"], LucideIcon>> = {
  routine: CalendarClock,
  wake: AlarmClock,
  goal: Target,
  system: Info,
};

interface OriginMessageProps {
  origin: string;
  detail: OriginDetail | undefined;
  text: string;
  /** The run found nothing to tell. */
  isQuiet: boolean;
}

/** A run that a routine, a goal or a wake-up started. */
export function OriginMessage({ origin, detail, text, isQuiet }: OriginMessageProps) {
  const { kind, label } = originRow(origin, detail);
  return (
    <MutedRow icon={icons[kind]}>
      {isQuiet ? `${label} · No update` : label}
      {kind === "system" && text && <p dir="auto">{text}</p>}
      {kind !== "system" && !isQuiet && <Disclosure what="instruction">{text}</Disclosure>}
    </MutedRow>
  );
}
