import {
  BellRing,
  Brain,
  CalendarClock,
  GraduationCap,
  Info,
  type LucideIcon,
  MessageSquarePlus,
  PenLine,
  Target,
} from "lucide-react";
import type { NoticeContent } from "../../../shared/conversations.ts";
import { ChatLink } from "./chat-link.tsx";

const NOTICE_ICONS: Readonly<Record<string, LucideIcon>> = {
  skill_learned: GraduationCap,
  memory_saved: Brain,
  goal: Target,
  routine: CalendarClock,
  wake: BellRing,
  agent_renamed: PenLine,
  chat_renamed: PenLine,
  chat_started: MessageSquarePlus,
};

/** Something that the HQ tells about the conversation. */
export function NoticeChip({ kind, text, conversationId }: NoticeContent) {
  const Icon = NOTICE_ICONS[kind] ?? Info;
  return (
    <div
      data-selectable
      // Of a single line the corners make a pill.
      className="mx-auto flex w-fit max-w-full items-start gap-2 rounded-sheet bg-raised px-3 py-1 text-ink-muted text-small"
    >
      <Icon className="mt-0.5 size-3.5 shrink-0" aria-hidden="true" />
      <span className="wrap-anywhere">{text}</span>
      {kind === "chat_started" && conversationId && (
        <ChatLink conversationId={conversationId}>Open chat</ChatLink>
      )}
    </div>
  );
}
