import { hasMarker, removeMarker, writeMarker } from "../supervisor/marker-files.ts";

/** Tells the user that phones and browsers must pair again, until they close the notice. */
export function createChatTokenNotice(
  hqDir: string,
  isInUse: () => Promise<boolean>,
  announce: () => void,
) {
  return {
    /** Not while the user works with another HQ: that one's key is the same. */
    isOpen: async () => (await isInUse()) && hasMarker(hqDir, "hq-chat-token-notice"),
    async open() {
      await writeMarker(hqDir, "hq-chat-token-notice");
      announce();
    },
    close: () => removeMarker(hqDir, "hq-chat-token-notice"),
  };
}
