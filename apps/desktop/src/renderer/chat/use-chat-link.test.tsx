// @vitest-environment happy-dom
import { createMemoryHistory, type RouterHistory, RouterProvider } from "@tanstack/react-router";
import { act, cleanup, render } from "@testing-library/react";
import { StrictMode } from "react";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { BridgeApi } from "../../shared/bridge-api.ts";
import { bootstrap, event, listOf, summary } from "../chat-state/testing/fixtures.ts";
import { useChatStore } from "../chat-state/use-chat-store.ts";
import { createAppRouter } from "../frame/routes/router.tsx";
import { resetHqStores } from "../lib/hq-store.ts";
import { installFakeBridge } from "../testing/fake-bridge.ts";
import { after } from "../testing/open-window.tsx";
import { TooltipProvider } from "../ui/tooltip.tsx";

const drawChat = vi.hoisted(() => vi.fn());
vi.mock("./use-compaction-toast.ts", async (original) => {
  const { useEffect } = await import("react");
  const { useCompactionToast } = await original<typeof import("./use-compaction-toast.ts")>();
  return {
    useCompactionToast() {
      useEffect(() => drawChat(), []);
      useCompactionToast();
    },
  };
});

beforeEach(() => void vi.useFakeTimers());
afterEach(() => {
  cleanup();
  vi.useRealTimers();
});

const used = summary({ title: "Plans", lastSeq: 1 });
const created = summary({ id: "c2", title: "New" });

/** The page as it starts, in React's strict mode, with this address. */
async function openPage(address: string, meanwhile?: (history: RouterHistory) => void) {
  resetHqStores();
  const create = vi.fn<BridgeApi["chatCreateConversation"]>(async () => {
    meanwhile?.(history);
    return created;
  });
  installFakeBridge({
    setupStatus: async () => ({ state: "ready" }),
    agentsList: async () => [],
    chatListConversations: async () => listOf([used]),
    chatGetConversation: async ({ id }) => [used, created].find((row) => row.id === id) ?? null,
    chatGetInitialState: async ({ id }) => bootstrap({}, id === used.id ? used : created),
    chatSubscribeConversation: async () => {},
    chatUnsubscribeConversation: async () => {},
    subagentsList: async () => [],
    chatCreateConversation: create,
  });
  const history = createMemoryHistory({ initialEntries: [address] });
  render(
    <StrictMode>
      <TooltipProvider>
        <RouterProvider router={createAppRouter(history)} />
      </TooltipProvider>
    </StrictMode>,
  );
  await after(100);
  const { selectedKey, selectionFailure } = useChatStore.getState();
  return {
    created: create.mock.calls.length,
    shown: selectedKey ?? selectionFailure,
    address: history.location.href,
    history,
  };
}

test("a link to an agent begins one chat, and the address then names that chat", async () => {
  const opened = await openPage("/chat?agentId=a1");
  expect(opened).toMatchObject({ created: 1, shown: "c2" });
  const { shown, address } = opened;
  expect(await openPage(address)).toMatchObject({ created: 0, shown, address });
});

test("a chat that opens while the next screen is still loading doesn't call the user back", async () => {
  const opened = await openPage("/chat?agentId=a1", (history) => history.push("/settings"));
  expect(opened).toMatchObject({ shown: "c2", address: "/settings" });
});

test("a link to a chat opens it, or says that there is none", async () => {
  const link = (id: string) => `/chat?agentId=a1&conversationId=${id}&origin=gateway`;
  expect(await openPage(link("c1"))).toMatchObject({ created: 0, shown: "c1" });
  expect(await openPage(link("gone"))).toMatchObject({
    created: 0,
    shown: "Conversation not found",
  });
});

test("a chat that can't be drawn says so, and isn't drawn again and again", async () => {
  vi.spyOn(console, "error").mockImplementation(() => {});
  const { history } = await openPage("/chat?agentId=&conversationId=c1&origin=gateway");
  history.push("/nowhere");
  await after(100);
  for (let draws = 0; draws < 100; draws++) {
    drawChat.mockImplementationOnce(() => {
      throw new Error("Broken");
    });
  }
  history.push("/chat?agentId=");
  await after(100);
  expect(document.body.textContent).toContain("This screen stopped working");
  drawChat.mockReset();
  vi.restoreAllMocks();
});

test("a memory that is condensed while the user looks on is told, not that of an old chat", async () => {
  const compacted = { type: "context_compacted" };
  const toast = () => document.body.textContent?.includes("Context compacted — older turns");
  await openPage("/chat?agentId=&conversationId=c1");
  const { applyFrame } = useChatStore.getState();
  applyFrame(event("run", 1, compacted));
  await after(150);
  expect(toast()).toBe(true);
  await after(3_500);
  // As when all is read again.
  act(() =>
    useChatStore.setState((state) => ({ projections: structuredClone(state.projections) })),
  );
  expect(toast()).toBe(false);
  applyFrame(event("run", 2, compacted));
  await after(150);
  expect(toast()).toBe(true);
  await after(3_500);

  const { selectConversation } = useChatStore.getState();
  selectConversation("c2");
  await after(20);
  selectConversation("c1");
  await after(20);
  expect(toast()).toBe(false);
});
