import type { ConversationKey } from "../../chat-state/conversation-keys.ts";
import { draftFor, NO_CONVERSATION } from "./conversation-drafts.ts";
import { addImageFiles } from "./draft.ts";
import { useMaxImages } from "./use-max-images.ts";

/** Adds what is picked, pasted or dropped to the message that is being written there. */
export function useAttach(conversation: ConversationKey): (files: Iterable<File>) => void {
  const maxImages = useMaxImages();
  return (iterable) => {
    const files = [...iterable];
    if (files.length === 0 || conversation === NO_CONVERSATION) return;
    addImageFiles(draftFor(conversation), files, maxImages);
  };
}
