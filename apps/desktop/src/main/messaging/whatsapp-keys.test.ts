import { expect, test, vi } from "vitest";
import type { ChannelRecord, MessagingAdapter } from "../../shared/integrations.ts";
import { elapse } from "../hq-connection/testing/manual-clock.ts";
import { createWhatsAppKeys } from "./whatsapp-keys.ts";

vi.mock("../lib/timers.ts", () => import("../hq-connection/testing/manual-clock.ts"));

const channel = (adapter: MessagingAdapter): ChannelRecord => ({
  name: adapter,
  adapter,
  registeredAt: "2026-01-01T00:00:00Z",
  globalDenyList: [],
  routing: [],
});

test("keys without a channel end an hour after they were seen, but not those of an open wizard", async () => {
  const removed: string[] = [];
  let channels = [channel("telegram"), channel("whatsapp")];
  const hq = {
    removeCredential: async (key: string) => void removed.push(key),
    listChannels: vi.fn(async () => channels),
  };
  const keys = createWhatsAppKeys();
  keys.onPairing("own");
  const found = ["whatsapp-auth:own:session", "whatsapp-auth:left:session", "channel:bot:token"];
  keys.endLeftBehind(hq, found);
  keys.endLeftBehind(hq, found);
  await elapse(3_600_000);
  await vi.waitFor(() => expect(hq.listChannels).toHaveResolved());
  expect(removed).toEqual([]);

  channels = [channel("telegram")];
  keys.endLeftBehind(hq, found);
  await elapse(3_600_000);
  await vi.waitFor(() => expect(removed).toEqual(["whatsapp-auth:left:session"]));
});
