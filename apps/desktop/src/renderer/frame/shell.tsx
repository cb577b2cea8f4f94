import { Outlet } from "@tanstack/react-router";
import { useState } from "react";
import { ChatTokenNotice } from "./chat-token-notice.tsx";
import { ShortcutsSheet } from "./shortcuts-sheet.tsx";
import { Sidebar } from "./sidebar/sidebar.tsx";
import { UpdateBanner } from "./update-banner.tsx";
import { useCompanion } from "./use-companion.ts";
import { useShortcuts } from "./use-shortcuts.ts";
import type { Update } from "./use-update.ts";

/** The application itself: the sidebar and the screen of the current route. */
export function Shell({ update }: { update: Update | null }) {
  const [shortcutsOpen, setShortcutsOpen] = useState(false);
  useShortcuts(() => setShortcutsOpen((open) => !open));
  useCompanion();

  return (
    <div className="flex h-full flex-col">
      {update && <UpdateBanner {...update} />}
      <ChatTokenNotice />
      <div className="flex min-h-0 flex-1">
        <Sidebar />
        <main className="flex min-w-0 flex-1 flex-col">
          <Outlet />
        </main>
      </div>
      <ShortcutsSheet open={shortcutsOpen} onClose={() => setShortcutsOpen(false)} />
    </div>
  );
}
