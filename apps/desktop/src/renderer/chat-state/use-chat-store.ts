import { api } from "../lib/api.ts";
import { track } from "../lib/usage.ts";
import { createChatStore } from "./chat-store/store.ts";
import { useGoalStore } from "./goal-store.ts";
import { pacedFrames } from "./next-frame.ts";
import { useThreadStore } from "./thread-store.ts";

/** The page's one chat store. */
export const useChatStore = createChatStore({
  chat: api,
  now: Date.now,
  after(delayMs, run) {
    const timer = setTimeout(run, delayMs);
    return () => clearTimeout(timer);
  },
  // A fast reply grows with every fourth frame at most: nobody reads faster, and it glides with each.
  beforeNextFrame: pacedFrames(60),
  randomId: () => crypto.randomUUID(),
  track,
  followers: () => [useThreadStore.getState(), useGoalStore.getState()],
});
