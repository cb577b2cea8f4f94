import { expect, test, vi } from "vitest";
import type { BridgeApi } from "../../../shared/bridge-api.ts";
import { installFakeBridge } from "../../testing/fake-bridge.ts";
import { readDefaults, saveDefaultChain } from "./default-chain.ts";

test("the last of three edits stays, though the first is slow and the second fails", async () => {
  const file = {};
  const slow = Promise.withResolvers<void>();
  const write = vi.fn<BridgeApi["settingsSet"]>(async (patch) => void Object.assign(file, patch));
  write.mockReturnValueOnce(slow.promise).mockRejectedValueOnce(new Error("Disk full"));
  installFakeBridge({ settingsGet: async () => ({ ...file }), settingsSet: write });

  const saves = Promise.allSettled(
    ["a", "b", "c"].map((model) => saveDefaultChain({ model, fallbackModels: ["spare"] })),
  );
  const reopened = readDefaults();
  await expect.poll(() => write).toHaveBeenCalled();
  slow.resolve();

  expect((await saves).map(({ status }) => status)).toEqual(["fulfilled", "rejected", "fulfilled"]);
  expect(await reopened).toEqual({ defaultModel: "c", defaultFallbackModels: ["spare"] });
});
