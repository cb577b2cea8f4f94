import { compareText } from "../../../shared/compare.ts";
import type { ConversationSummary } from "../../../shared/conversations.ts";
import { isRunning } from "../../chat-state/chats-by-agent.ts";
import { useChatStore } from "../../chat-state/use-chat-store.ts";
import type { OfficeModel } from "../model/model.ts";

const OFFICE_OWNER = "office";
const MAX_LIVE = 8;
/** A conversation that flips between running and idle isn't opened anew each time. */
const LIVE_LINGER_MS = 10_000;

export type Holds = ReadonlyMap<string, unknown>;

export function selectLiveWanted(
  { characters }: OfficeModel,
  conversations: readonly ConversationSummary[],
): string[] {
  const agents = new Set(characters.map(({ agentId }) => agentId));
  return conversations
    .filter((chat) => (chat.kind ?? "user") === "user" && chat.status !== "deleted")
    .filter((chat) => isRunning(chat) && agents.has(chat.agentId))
    .sort((a, b) => compareText(b.updatedAt, a.updatedAt) || compareText(a.id, b.id))
    .slice(0, MAX_LIVE)
    .map(({ id }) => id);
}

/** What fails here is told by the chat store; the office shows what the stores hold. */
const quietly = (call: Promise<void>): void => void call.catch(() => {});
const open = (id: string) => quietly(useChatStore.getState().openConversation(id, OFFICE_OWNER));
const close = (id: string) => quietly(useChatStore.getState().closeConversation(id, OFFICE_OWNER));

/** The conversations that the office holds open. `onRelease` is told when one is let go. */
export function createHolds(onRelease: () => void) {
  /** With the timer of those that aren't wanted any more. */
  const held = new Map<string, ReturnType<typeof setTimeout> | undefined>();

  function release(id: string): void {
    held.delete(id);
    close(id);
    onRelease();
  }

  return {
    held: held as Holds,
    sync(wanted: readonly string[]): void {
      for (const id of wanted) {
        if (!held.has(id)) open(id);
        clearTimeout(held.get(id));
        held.set(id, undefined);
      }
      for (const [id, timer] of held) {
        if (timer || wanted.includes(id)) continue;
        held.set(id, setTimeout(release, LIVE_LINGER_MS, id));
      }
    },
    end(): void {
      for (const [id, timer] of held) {
        clearTimeout(timer);
        close(id);
      }
    },
  };
}
