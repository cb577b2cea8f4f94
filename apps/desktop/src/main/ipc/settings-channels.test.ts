import { expect, test } from "vitest";
import type { DesktopSettings } from "../../shared/settings.ts";
import { registerSettingsChannels } from "./settings-channels.ts";
import { createPageCalls } from "./testing/page-calls.ts";

test("a page sets the default models, and no address that would get the keys of an HQ", async () => {
  const gatewayConnection = { mode: "relay", managementBaseUrl: "https://hq.example" } as const;
  let stored: DesktopSettings = { gatewayConnection };
  const { channels, ask } = createPageCalls();
  registerSettingsChannels(channels, {
    get: async () => stored,
    set: async (patch) => {
      stored = { ...stored, ...(patch as DesktopSettings) };
    },
  });

  await ask("settings:set", { defaultModel: "m" });
  const elsewhere = { mode: "relay", managementBaseUrl: "https://elsewhere.example" };
  await expect(
    ask("settings:set", { defaultModel: "n", gatewayConnection: elsewhere }),
  ).rejects.toThrow("gatewayConnection");
  expect(await ask("settings:get")).toEqual({ gatewayConnection, defaultModel: "m" });
});
