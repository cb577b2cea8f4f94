import { expect, test, vi } from "vitest";
import { elapse } from "../hq-connection/testing/manual-clock.ts";
import { createWhatsAppKeys } from "./whatsapp-keys.ts";

vi.mock("../lib/timers.ts", () => import("../hq-connection/testing/manual-clock.ts"));

test("keys that no channel took over end an hour after they were seen, but not those of an open wizard", async () => {
  const removed: string[] = [];
  const hq = { removeCredential: async (key: string) => void removed.push(key) };
  const keys = createWhatsAppKeys();
  keys.onPairing("own");
  const found = ["whatsapp-auth:own:session", "whatsapp-auth:left:session", "channel:bot:token"];
  keys.endLeftBehind(hq, found);
  keys.endLeftBehind(hq, found);
  await elapse(3_600_000);
  expect(removed).toEqual(["whatsapp-auth:left:session"]);
});
