import { hasMarker, removeMarker, writeMarker } from "../supervisor/marker-files.ts";

/** Tells the user that phones and browsers must pair again, until he closes the notice. */
export interface ChatTokenNotice {
  isOpen(): Promise<boolean>;
  open(): Promise<void>;
  close(): Promise<void>;
}

export function createChatTokenNotice(hqDir: string, announce: () => void): ChatTokenNotice {
  return {
    isOpen: () => hasMarker(hqDir, "hq-chat-token-notice"),
    async open() {
      await writeMarker(hqDir, "hq-chat-token-notice");
      announce();
    },
    close: () => removeMarker(hqDir, "hq-chat-token-notice"),
  };
}
