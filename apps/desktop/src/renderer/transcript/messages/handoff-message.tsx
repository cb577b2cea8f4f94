import { Share2 } from "lucide-react";
import type { OriginDetail } from "../../../shared/conversations.ts";
import { Markdown } from "../markdown/markdown.tsx";
import { ChatLink } from "./chat-link.tsx";
import { handoffOriginDetail } from "./origin-detail.ts";
import { handoffBody } from "./origin-text.ts";

/** The request with which an agent started this chat from another one. */
export function HandoffTurn({ detail, text }: { detail: OriginDetail | undefined; text: string }) {
  const source = handoffOriginDetail(detail);
  const body = handoffBody(text);
  return (
    <article
      aria-label={
        source ? `Started from the chat ${source.fromConversationTitle}` : "Started by an agent"
      }
      className="space-y-1.5 border-line-strong border-l-2 pl-3.5"
    >
      <p className="flex items-center gap-2 text-ink-muted text-small">
        <Share2 className="size-3.5 shrink-0" aria-hidden="true" />
        {source ? (
          <span className="min-w-0">
            Started from{" "}
            <ChatLink
              conversationId={source.fromConversationId}
              fallbackTitle={source.fromConversationTitle}
            />
          </span>
        ) : (
          "Started by an agent"
        )}
      </p>
      {body && <Markdown>{body}</Markdown>}
    </article>
  );
}
