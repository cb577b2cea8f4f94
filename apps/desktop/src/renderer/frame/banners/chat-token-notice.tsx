import { KeyRound } from "lucide-react";
import { useEffect, useState } from "react";
import { api } from "../../lib/api.ts";
import { Banner } from "../../ui/banner.tsx";
import { Button } from "../../ui/button.tsx";

/** After the HQ's chat key changed, the user's other devices have to connect again. */
export function ChatTokenNotice() {
  const [shown, setShown] = useState(false);

  useEffect(() => {
    const look = () => {
      api
        .chatTokenNotice()
        .then((pending) => pending && setShown(true))
        .catch(() => {});
    };
    look();
    return api.onChatTokenRotated(look);
  }, []);

  const close = () => {
    setShown(false);
    api.dismissChatTokenNotice().catch(() => {});
  };

  return (
    shown && (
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
