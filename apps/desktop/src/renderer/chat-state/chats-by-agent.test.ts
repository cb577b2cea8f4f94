import { afterEach, expect, test, vi } from "vitest";
import { archivedLine, chatsByAgent, previewOf, recentChats } from "./chats-by-agent.ts";
import { summary } from "./testing/fixtures.ts";

const chat = (id: string, changes: Parameters<typeof summary>[0] = {}) =>
  summary({ id, lastSeq: 1, updatedAt: `2026-01-05T10:00:0${id.at(-1)}Z`, ...changes });

afterEach(() => vi.useRealTimers());

const ids = (chats: readonly { id: string }[] | undefined) => chats?.map(({ id }) => id);

test("each agent's own chats, the latest change first", () => {
  const conversations = [
    chat("c1"),
    chat("c2", { agentId: "a2" }),
    chat("c3", { status: "archived" }),
    chat("c4", { status: "deleted" }),
    chat("c5", { kind: "subagent" }),
    chat("c6", { lastSeq: 0 }),
    chat("c7", { lastSeq: 0 }),
    chat("c8", { lastSeq: 0, offline: true }),
  ];
  const chats = chatsByAgent(conversations, "c7");
  expect(ids(chats.get("a1"))).toEqual(["c7", "c3", "c1"]);
  expect(ids(chats.get("a2"))).toEqual(["c2"]);
});

test("what the user is busy with is in sight, however old it is", () => {
  const chats = ["c1", "c2", "c3", "c4", "c5", "c6", "c7"].map((id) => chat(id));
  expect(ids(recentChats(chats, [null]))).toEqual(["c1", "c2", "c3", "c4", "c5"]);
  expect(ids(recentChats(chats, ["c7"]))).toEqual(["c1", "c2", "c3", "c4", "c5", "c7"]);
});

test("when a chat was archived", () => {
  vi.setSystemTime("2026-04-01");
  expect(archivedLine("2026-03-03T12:00:00")).toBe("Archived 3 Mar");
  expect(archivedLine("")).toBe("Archived");
  expect(archivedLine(null)).toBe("Archived");
});

test("a preview shows words, whoever wrote them, and however short it was cut", () => {
  const preview = (lastMessagePreview: string) => previewOf({ ...chat("c1"), lastMessagePreview });
  expect(preview('<agent-message id="m1"> Done? </agent-message id="m1">')).toBe("Done?");
  expect(preview('<agent-message id="m1"> Is 2 < 3? </agent-mess')).toBe("Is 2 < 3?");
  expect(
    preview("## The plan **Two** **API**s: run `npm test` for issue #7, then 2 ** 3 or 2**3"),
  ).toBe("The plan Two APIs: run npm test for issue #7, then 2 ** 3 or 2**3");
  expect(preview("So: ```ts const a = 1; ``` Then ```b``` too")).toBe(
    "So:  const a = 1;  Then b too",
  );
});
