/*
 * Shows a banner for as long as the main process says that the notice is pending, and reads that
 * answer again each time the chat token is rotated.
 */
import { KeyRound } from "lucide-react";
import { useEffect } from "react";
import { useRead } from "../../asking/use-read.ts";
import { api } from "../../lib/api.ts";
import { Banner } from "../../ui/banner.tsx";
import { Button } from "../../ui/button.tsx";

/** After the HQ's chat key changed, the user's other devices have to connect again. */
export function ChatTokenNotice() {
  const { value: isPending, refresh, put } = useRead(api.chatTokenNotice);
  useEffect(() => api.onChatTokenRotated(refresh), [refresh]);
  const close = () => {
    // The banner goes without waiting for the main process. If the dismissal fails, the error is
    // swallowed and the user is not told.
    put(false);
    api.dismissChatTokenNotice().catch(() => {});
  };
  return (
    isPending && (
      <Banner
        icon={<KeyRound />}
        action={
          <Button size="small" onClick={close}>
            Close
          </Button>
        }
      >
        This HQ has a new security key. On your phone or iPad, open the HQ list and connect again.
        On the web, sign in again.
      </Banner>
    )
  );
}
