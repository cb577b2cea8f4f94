import type { DeliveryBehavior } from "../../../shared/chat-commands.ts";
import type { MobileImage } from "../../../shared/chat-frames.ts";
import { ipcErrorMessage } from "../../asking/ipc-error.ts";
import { changesSaved } from "../../chat-state/changes-saved.ts";
import type { ConversationKey } from "../../chat-state/conversation-keys.ts";
import { useChatStore } from "../../chat-state/use-chat-store.ts";
import { addOutgoing, changeOutgoing, returnOutgoing } from "../outbox/outbox.ts";
import { asSent, type DraftStore, emptyDraft } from "./draft.ts";
import { validateImageGroup } from "./images.ts";

/** Hands a draft's message to the outbox. The draft is free for the next one at once. */
export function deliver(
  key: ConversationKey,
  draft: DraftStore,
  delivery: DeliveryBehavior = "auto",
): void {
  const message = draft.getState();
  const { images, reading } = message;
  const id = crypto.randomUUID();
  const isReading = reading.length > 0;
  emptyDraft(draft);
  addOutgoing(key, { id, ...asSent(message), delivery, isReading });
  // It comes back at once, also where the HQ is away and it would leave only later.
  if (delivery !== "steer") {
    changesSaved(useChatStore.getState(), key).catch(({ message }) => returnOutgoing(id, message));
  }
  if (isReading) void addPictures(id, [...images, ...reading]);
}

async function addPictures(
  id: string,
  pictures: readonly (MobileImage | Promise<MobileImage>)[],
): Promise<void> {
  const read = await Promise.allSettled(pictures);
  const images = read.flatMap((one) => (one.status === "fulfilled" ? one.value : []));
  const unread = read.find((one) => one.status === "rejected");
  const problem = unread
    ? ipcErrorMessage(unread.reason)
    : validateImageGroup(images, images.length);
  // Before its pictures count as read, or it would leave.
  if (problem) returnOutgoing(id, problem);
  changeOutgoing(id, { images, isReading: false });
}
