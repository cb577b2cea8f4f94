// @vitest-environment happy-dom
import { cleanup } from "@testing-library/react";
import { type ComponentType, Profiler } from "react";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { AutonomyStatus } from "../../shared/work.ts";
import { accepted, event, word } from "../chat-state/testing/fixtures.ts";
import { useChatStore } from "../chat-state/use-chat-store.ts";
import { openChat } from "../testing/open-chat.tsx";
import { after } from "../testing/open-window.tsx";

const drawn = vi.hoisted(() => ({ sidebar: 0, chat: 0 }));

function counted(part: keyof typeof drawn, Part: ComponentType): ComponentType {
  return () => (
    <Profiler id={part} onRender={() => void drawn[part]++}>
      <Part />
    </Profiler>
  );
}
vi.mock("./sidebar/sidebar.tsx", async (original) => ({
  Sidebar: counted("sidebar", (await original<typeof import("./sidebar/sidebar.tsx")>()).Sidebar),
}));
vi.mock("../chat/chat.tsx", async (original) => ({
  Chat: counted("chat", (await original<typeof import("../chat/chat.tsx")>()).Chat),
}));

beforeEach(() => void vi.useFakeTimers());
afterEach(() => {
  cleanup();
  vi.useRealTimers();
});

async function drawnDuring(steps: () => Promise<unknown>): Promise<typeof drawn> {
  Object.assign(drawn, { sidebar: 0, chat: 0 });
  await steps();
  return { ...drawn };
}

test("nothing is drawn while nothing happens, and for a streamed word only its chat", async () => {
  await openChat({
    autonomyGet: async () => ({ limitReached: false }) as AutonomyStatus,
    goalsList: async () => ({ items: [] }),
    routinesList: async () => ({ items: [] }),
  });
  await after(1000);
  expect(await drawnDuring(() => after(300_000))).toEqual({ sidebar: 0, chat: 0 });

  const { applyFrame } = useChatStore.getState();
  void applyFrame(accepted("r1", 1));
  await after(100);
  const words = async () => {
    for (let seq = 2; seq < 12; seq++) {
      void applyFrame(event("r1", seq, word("on ")));
      await after(70);
    }
  };
  expect(await drawnDuring(words)).toEqual({ sidebar: 0, chat: 10 });
});
