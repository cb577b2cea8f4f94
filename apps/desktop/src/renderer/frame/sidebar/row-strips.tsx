import type { ConversationSummary } from "../../../shared/conversations.ts";
import { conversationKey } from "../../chat-state/conversation-keys.ts";
import { Button } from "../../ui/button.tsx";
import { deleteChat, keepChat, useChatRows } from "./chat-rows.ts";
import { focusNext } from "./focus-next.ts";

/** What a chat's row has to ask or to say, right under it. */
export function RowStrips({ chat }: { chat: ConversationSummary }) {
  const key = conversationKey(chat);
  const deleting = useChatRows((rows) => rows.deleting === key);
  const error = useChatRows((rows) => rows.errors[key]);
  const keep = () => {
    keepChat();
    focusNext(key);
  };
  return (
    <>
      {deleting && (
        <div className="my-1 flex flex-col gap-2 rounded-control bg-raised p-2 text-small ring-1 ring-line ring-inset">
          <p role="alert" className="line-clamp-3 break-words">
            Delete "{chat.title}"?
          </p>
          <div className="flex gap-1.5">
            <Button look="danger" size="small" onClick={() => deleteChat(chat)}>
              Delete
            </Button>
            <Button look="quiet" size="small" onClick={keep}>
              Cancel
            </Button>
          </div>
        </div>
      )}
      {error && (
        <p role="alert" className="px-2 pt-0.5 pb-1.5 text-bad text-small">
          {error}
        </p>
      )}
    </>
  );
}
