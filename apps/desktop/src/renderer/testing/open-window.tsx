import { createMemoryHistory, type RouterHistory, RouterProvider } from "@tanstack/react-router";
import { act, render } from "@testing-library/react";
import { vi } from "vitest";
import type { BridgeApi } from "../../shared/bridge-api.ts";
import { loadLateParts } from "../chat/late-parts.ts";
import { openDrafts } from "../drafts/drafts.ts";
import { createAppRouter } from "../frame/routes/router.tsx";
import { mindWhatGoes } from "../hands/what-goes.ts";
import { resetHqStores } from "../lib/hq-store.ts";
import { useUIStore } from "../lib/ui-store.ts";
import { TooltipProvider } from "../ui/tooltip.tsx";
import { type FakeBridge, installFakeBridge } from "./fake-bridge.ts";

// Loading takes real time, which a test's faked time doesn't wait for.
await loadLateParts();
mindWhatGoes(document);

/** Lets the page's faked time pass, with all that happens in it. */
export const after = (ms: number) => act(() => vi.advanceTimersByTimeAsync(ms));

export interface OpenWindow extends FakeBridge {
  readonly history: RouterHistory;
}

/** A new page: the whole of it over a scripted bridge, with an HQ that runs and has no agents. */
export async function openWindow(answers: Partial<BridgeApi> = {}): Promise<OpenWindow> {
  resetHqStores();
  useUIStore.setState(useUIStore.getInitialState());
  // Nothing that another test typed belongs to it.
  const hq = crypto.randomUUID();
  const bridge = installFakeBridge({
    setupStatus: async () => ({ state: "ready" }),
    draftsRead: async () => ({ hq, drafts: {} }),
    draftsHq: async () => hq,
    draftsWrite: () => {},
    agentsList: async () => [],
    ...answers,
  });
  await openDrafts();
  const history = createMemoryHistory();
  render(
    <TooltipProvider>
      <RouterProvider router={createAppRouter(history)} />
    </TooltipProvider>,
  );
  await after(10);
  return { ...bridge, history };
}
