import { RouterProvider } from "@tanstack/react-router";
import { StrictMode } from "react";
import { createRoot } from "react-dom/client";
import type { KeptDrafts } from "../../shared/settings.ts";
import { resumeOutbox } from "../chat/outbox/carrier.ts";
import { initChatListeners } from "../chat-state/chat-listeners.ts";
import { bringBackChats } from "../chat-state/last-chats.ts";
import { readLists } from "../chat-state/read-lists.ts";
import { openDrafts } from "../drafts/drafts.ts";
import { TooltipProvider } from "../ui/tooltip.tsx";
import type { AppProviders } from "./app-providers.tsx";
import { onceReadyEarly } from "./launch/early-status.ts";
import { createAppRouter } from "./routes/router.tsx";

/** Without an account service there are no providers. */
export async function showPage(
  Providers: typeof AppProviders | undefined,
  drafts: Promise<KeptDrafts>,
): Promise<void> {
  // No field may be drawn without what was typed into it.
  await openDrafts(drafts);
  bringBackChats();
  resumeOutbox();
  // Then the first shell to be drawn has its agents and chats.
  onceReadyEarly(() => {
    initChatListeners();
    readLists();
  });
  const root = document.getElementById("root");
  if (!root) throw new Error("Root element not found");
  const router = createAppRouter();
  const page = (
    <TooltipProvider>
      <RouterProvider router={router} />
    </TooltipProvider>
  );
  createRoot(root).render(
    <StrictMode>{Providers ? <Providers router={router}>{page}</Providers> : page}</StrictMode>,
  );
}
