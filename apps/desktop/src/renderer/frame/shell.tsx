import { Outlet } from "@tanstack/react-router";
import { useEffect, useState } from "react";
import type { Update } from "../lib/use-update.ts";
import { PartBoundary } from "../ui/part-boundary.tsx";
import { ChatTokenNotice } from "./banners/chat-token-notice.tsx";
import { UpdateBanner } from "./banners/update-banner.tsx";
import { sayWhatWaits } from "./say-what-waits.ts";
import { ShortcutsSheet } from "./shortcuts/shortcuts-sheet.tsx";
import { useShortcuts } from "./shortcuts/use-shortcuts.ts";
import { Sidebar } from "./sidebar/sidebar.tsx";

/** The application itself: the sidebar and the screen of the current route. */
export function Shell({ update }: { update: Update | null }) {
  const [shortcutsOpen, setShortcutsOpen] = useState(false);
  useShortcuts(setShortcutsOpen);
  useEffect(sayWhatWaits, []);

  return (
    <div className="flex h-full flex-col">
      <PartBoundary>
        {update && <UpdateBanner {...update} />}
        <ChatTokenNotice />
      </PartBoundary>
      <div className="flex min-h-0 flex-1">
        <PartBoundary>
          <Sidebar />
        </PartBoundary>
        <main className="flex min-w-0 flex-1 flex-col">
          <Outlet />
        </main>
      </div>
      <ShortcutsSheet open={shortcutsOpen} onClose={() => setShortcutsOpen(false)} />
    </div>
  );
}
