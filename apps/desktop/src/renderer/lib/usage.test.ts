import { expect, it } from "vitest";
import { accepted, done, event, failed } from "../chat-state/testing/fixtures.ts";
import { createTurnTracker } from "../chat-state/turn-tracker.ts";
import { clampAttachmentCount, screenForPath } from "./usage.ts";

it.each([
  ["/chat", "chat"],
  ["/agents/", "agents"],
  ["/agents/abc", "agent_detail"],
  ["/settings/ai-providers", "providers"],
  ["/settings/constructor", "settings"],
  ["/office", undefined],
  ["/", undefined],
])("counts %s as the screen %s", (path, screen) => {
  expect(screenForPath(path)).toBe(screen);
});

it("keeps the attachment count in its bounds", () => {
  expect([undefined, -3, 7, 250].map(clampAttachmentCount)).toEqual([0, 0, 7, 100]);
});

it("times the last turn of a conversation, once", () => {
  const events: unknown[] = [];
  let now = 1000;
  const turns = createTurnTracker(
    (name, properties) => events.push([name, properties]),
    () => now,
  );
  turns.started("c1", "old");
  turns.started("c1", "r1");
  turns.failed("c1", "old");
  now = 500;
  turns.frame("c1", accepted("r1", 1));
  turns.frame("c1", event("r1", 2, { type: "tool_use_start" }));
  turns.frame("c1", done("old", 3));
  turns.frame("c1", done("r1", 4, "interrupted"));
  turns.frame("c1", failed("r1", 5));
  expect(events).toEqual([
    ["turn_finished", { outcome: "error", duration_ms: 0, tool_call_count: 1 }],
  ]);
});
