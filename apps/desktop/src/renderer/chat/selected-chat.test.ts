// @vitest-environment happy-dom
import { expect, test, vi } from "vitest";
import type { ConversationSummary } from "../../shared/conversations.ts";
import { initialChatState } from "../chat-state/chat-store/state.ts";
import { projectionFromBootstrap } from "../chat-state/projection/bootstrap.ts";
import { bootstrap, c1, storedRun, summary } from "../chat-state/testing/fixtures.ts";
import { useChatStore } from "../chat-state/use-chat-store.ts";
import { installFakeBridge } from "../testing/fake-bridge.ts";
import { type SelectedChat, selectedChat } from "./selected-chat.ts";

const running = { status: "running", activeTurnId: "run" } as const;

/** The list's row, and what the frames have told since. */
function chat(row: Partial<ConversationSummary>, current = row, state = {}): SelectedChat | null {
  const messages = storedRun("run", 1);
  return selectedChat({
    ...initialChatState,
    gatewayOnline: true,
    selectedKey: c1,
    conversations: [summary(row)],
    projections: { c1: projectionFromBootstrap(bootstrap({ messages }, current)) },
    ...state,
  });
}

test.each<[string, SelectedChat | null, [editable: boolean, locked: boolean]]>([
  ["idle", chat({}), [true, false]],
  ["replying", chat(running), [true, true]],
  ["replying, which its row doesn't know yet", chat({}, running), [true, true]],
  ["idle again, which its row doesn't know yet", chat(running, {}), [true, false]],
  ["archived", chat({ status: "archived" }), [false, true]],
  ["only in the cache", chat({ offline: true }, {}), [false, true]],
  ["on an HQ that is gone", chat({}, {}, { gatewayOnline: false }), [false, true]],
  ["missing in the list", chat({}, {}, { conversations: [] }), [false, true]],
])("a chat that is %s", (_, selected, flags) => {
  expect([selected?.isEditable, selected?.isLocked]).toEqual(flags);
});

test("a reply is remote when a user began it elsewhere", () => {
  const [user, reply] = storedRun("run", 1);
  const isRemote = (message: object) => {
    const messages = [{ ...user, ...message }, reply];
    const projection = projectionFromBootstrap(bootstrap({ messages }, running));
    return chat(running, running, { projections: { c1: projection } })?.isRemote;
  };
  expect(isRemote({})).toBe(true);
  expect(isRemote({ origin: "routine" })).toBe(false);
  expect(isRemote({ deliveryKind: "steer" })).toBe(false);
  useChatStore.setState({ localTurnIds: { c1: "run" } });
  expect(isRemote({})).toBe(false);
});

test("a run stays the window's own when the application starts anew", async () => {
  const drafts: Record<string, unknown> = {};
  installFakeBridge({ draftsWrite: (entries) => void Object.assign(drafts, entries) });
  const start = async () => {
    const { openDrafts } = await import("../drafts/drafts.ts");
    await openDrafts(Promise.resolve({ hq: "one", drafts }));
  };
  await start();
  useChatStore.setState({ localTurnIds: { c1: "mine" } });
  vi.resetModules();
  await start();
  const { isOwnRun } = await import("./own-runs.ts");
  expect([isOwnRun("mine"), isOwnRun("theirs")]).toEqual([true, false]);
});
