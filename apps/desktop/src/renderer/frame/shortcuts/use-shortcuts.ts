import { useNavigate, useRouter } from "@tanstack/react-router";
import { type Dispatch, type SetStateAction, useEffect, useEffectEvent } from "react";
import type { ShortcutCommand } from "../../../shared/shortcuts.ts";
import { isMac } from "../../hands/is-mac.ts";
import { isPressedAgain } from "../../hands/stray-presses.ts";
import { noteTyping } from "../../hands/typing.ts";
import { api } from "../../lib/api.ts";
import { useShortcutStore } from "../../lib/shortcut-store.ts";
import { useUIStore } from "../../lib/ui-store.ts";
import { matchShortcut } from "./match-shortcut.ts";

/** Runs the commands of the keyboard and of the application menu while the shell is shown. */
export function useShortcuts(showSheet: Dispatch<SetStateAction<boolean>>): void {
  const navigate = useNavigate();
  const router = useRouter();

  const run = useEffectEvent((command: ShortcutCommand) => {
    // One of the listed commands may be tried: the list closes, so that its effect can be seen.
    showSheet((isShown) => command === "shortcuts" && !isShown);
    switch (command) {
      case "settings":
        navigate({ to: "/settings" });
        return;
      case "shortcuts":
        return;
      case "toggle-sidebar":
        useUIStore.getState().toggleSidebar();
        return;
      default:
        // The chat screen carries it out as soon as it is there.
        useShortcutStore.getState().request(command);
        if (router.latestLocation.pathname !== "/chat") {
          navigate({ to: "/chat", search: { agentId: "" } });
        }
    }
  });

  useEffect(() => {
    const onKeyDown = (event: KeyboardEvent) => {
      const command = matchShortcut(event, isMac);
      if (!command) return;
      event.preventDefault();
      // Held down, the keys step through the tabs. Any other command would soon undo itself.
      const isStep = command === "next-tab" || command === "previous-tab";
      if (isStep || !isPressedAgain(event)) run(command);
    };
    window.addEventListener("keydown", onKeyDown);
    const stopMenu = api.onShortcutCommand((command) => {
      noteTyping(false);
      run(command);
    });
    // A key that is handled elsewhere, like that of needs-you-row.tsx, closes the list too.
    const stopLeaving = router.subscribe("onBeforeNavigate", ({ pathChanged }) => {
      if (pathChanged) showSheet(false);
    });
    return () => {
      window.removeEventListener("keydown", onKeyDown);
      stopMenu();
      stopLeaving();
    };
  }, [router, showSheet]);
}
