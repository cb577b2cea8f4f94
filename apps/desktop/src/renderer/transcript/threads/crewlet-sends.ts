import { parseSendMessageResult } from "../../chat-state/send-message-result.ts";
import { memoByIdentity } from "../../lib/memo.ts";
import type { ReplyBlock } from "../reply/reply-blocks.ts";
import type { ToolCall } from "../tools/tool-block.tsx";

/** Folds every run of two or more messages to other agents into one block. */
export function groupCrewletSends(blocks: readonly ReplyBlock[]): ReplyBlock[] {
  const grouped: ReplyBlock[] = [];
  for (const block of blocks) {
    const call = crewletSendOf(block);
    const last = grouped.at(-1);
    const first = call && last && crewletSendOf(last);
    if (call && last?.kind === "sends") {
      grouped[grouped.length - 1] = { ...last, calls: [...last.calls, call] };
    } else if (first) {
      grouped[grouped.length - 1] = {
        key: `sent-${last.key}`,
        kind: "sends",
        calls: [first, call],
      };
    } else {
      grouped.push(block);
    }
  }
  return grouped;
}

const crewletSendOf = (block: ReplyBlock): ToolCall | null =>
  block.kind === "tool" && isCrewletSend(block.call) ? block.call : null;

/** A sub-agent's "send_message" has another kind of result, and keeps its own block. */
export const isCrewletSend = (call: ToolCall): boolean =>
  call.name === "send_message" && hasSendResult(call);

const hasSendResult = memoByIdentity(({ result }: ToolCall) => !!parseSendMessageResult(result));
