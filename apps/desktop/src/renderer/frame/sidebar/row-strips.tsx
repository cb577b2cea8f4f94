import { X } from "lucide-react";
import type { RefObject } from "react";
import type { ConversationSummary } from "../../../shared/conversations.ts";
import { FailureLine } from "../../ui/failure-line.tsx";
import { IconButton } from "../../ui/icon-button.tsx";
import { Question } from "../../ui/question.tsx";
import { deleteChat, dismissFailure, failureOf, keepChat, useChatRows } from "./chat-rows.ts";

interface RowStripsProps {
  chat: ConversationSummary;
  row: RefObject<HTMLElement | null>;
}

/** What a chat's row has to ask or to say, right under it. */
export function RowStrips({ chat, row }: RowStripsProps) {
  const key = chat.id;
  const deleting = useChatRows((rows) => rows.deleting === key);
  const error = useChatRows((rows) => failureOf(chat, rows));
  const dismiss = () => dismissFailure(chat);
  return (
    <>
      {deleting && (
        <Question
          yes="Delete"
          asker={row}
          onYes={() => deleteChat(chat)}
          onNo={keepChat}
          className="my-1 rounded-control bg-raised p-2 text-small ring-1 ring-line ring-inset"
        >
          <span className="line-clamp-3">Delete "{chat.title}"?</span>
        </Question>
      )}
      <FailureLine
        className="pb-1 pl-2"
        action={
          <IconButton label={`Dismiss: ${error}`} tooltip="Dismiss" size="small" onClick={dismiss}>
            <X />
          </IconButton>
        }
      >
        {error}
      </FailureLine>
    </>
  );
}
