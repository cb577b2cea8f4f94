import { useRouter } from "@tanstack/react-router";
import { useEffect, useState } from "react";
import { resumeOutbox } from "../chat/outbox/carrier.ts";
import { bringBackChats } from "../chat-state/last-chats.ts";
import { openNextDrafts } from "../drafts/drafts.ts";
import { api } from "../lib/api.ts";
import { resetHqStores } from "../lib/hq-store.ts";
import { useShortcutStore } from "../lib/shortcut-store.ts";
import { useUndoToastStore } from "../lib/undo-toast-store.ts";

/**
 * Lets the page forget its HQ when another one becomes the active one. The answer counts these
 * switches: whatever has it as its key is mounted anew, and so reads everything again.
 */
export function useHqSwitch(): number {
  const router = useRouter();
  const [switches, setSwitches] = useState(0);

  useEffect(() => {
    return api.onHqSwitched(async () => {
      resetHqStores();
      useUndoToastStore.getState().dismiss();
      useShortcutStore.getState().clear();
      await openNextDrafts();
      bringBackChats();
      resumeOutbox();
      // These addresses name a chat, an agent or a messaging app of the last HQ.
      const { pathname } = router.latestLocation;
      if (/^\/(chat$|agents\/)/.test(pathname)) {
        await router.navigate({ to: "/chat", search: { agentId: "" }, replace: true });
      } else if (pathname.startsWith("/settings/messaging-apps/")) {
        await router.navigate({ to: "/settings/messaging-apps", replace: true });
      }
      setSwitches((count) => count + 1);
    });
  }, [router]);

  return switches;
}
