// @vitest-environment happy-dom
import { beforeEach, expect, test, vi } from "vitest";
import type { BridgeApi } from "../../../shared/bridge-api.ts";
import type { GatewayConnectionStatus } from "../../../shared/hq.ts";
import { readCreationTarget } from "../../agent-parts/creation/creation-target.ts";
import { readScopedDefaults } from "../../agent-parts/creation/scoped-defaults.ts";
import { installFakeBridge } from "../../testing/fake-bridge.ts";
import { readDefaults, saveDefaultChain } from "./default-chain.ts";

const ADA = '["ada","org","s1"]';
const chain = (model: string) => ({ model, fallbackModels: ["spare"] });
const hq = (gatewayId: string): GatewayConnectionStatus => ({
  profile: { mode: "relay", gatewayId },
  hasRemoteSecrets: true,
  health: "healthy",
});

function openSettingsFile() {
  const file = {};
  const connection = vi.fn<BridgeApi["gatewayConnectionGet"]>(async () => hq("one"));
  const write = vi.fn<BridgeApi["settingsSet"]>(async (patch) => void Object.assign(file, patch));
  installFakeBridge({
    gatewayConnectionGet: connection,
    settingsGet: async () => ({ ...file }),
    settingsSet: write,
  });
  return { connection, write };
}

const proposed = async () => readScopedDefaults((await readCreationTarget(ADA)).scope);

beforeEach(() => localStorage.clear());

test("the last of three edits stays, though the first is slow and the second fails", async () => {
  const { connection, write } = openSettingsFile();
  const slow = Promise.withResolvers<GatewayConnectionStatus>();
  connection.mockReturnValueOnce(slow.promise);
  write.mockResolvedValueOnce().mockRejectedValueOnce(new Error("Disk full"));

  const saves = Promise.allSettled(
    ["a", "b", "c"].map((model) => saveDefaultChain(chain(model), () => ADA)),
  );
  const reopened = readDefaults();
  await expect.poll(() => connection).toHaveBeenCalled();
  slow.resolve(hq("one"));

  expect((await saves).map(({ status }) => status)).toEqual(["fulfilled", "rejected", "fulfilled"]);
  expect(await reopened).toEqual({ defaultModel: "c", defaultFallbackModels: ["spare"] });
  expect(await proposed()).toEqual(chain("c"));
});

test.each([
  ["is unknown", ""],
  ["changes meanwhile", "another"],
])("an HQ that %s gets no proposal, and the settings are still written", async (_, second) => {
  const { connection } = openSettingsFile();
  connection.mockResolvedValueOnce(hq(second && "one")).mockResolvedValueOnce(hq(second));
  await saveDefaultChain(chain("a"), () => ADA);
  expect(await readDefaults()).toMatchObject({ defaultModel: "a" });
  expect(localStorage).toHaveLength(0);
});

test("nothing is written for someone who is no longer signed in", async () => {
  const { write } = openSettingsFile();
  const account = vi.fn(() => '["bob","org","s2"]').mockReturnValueOnce(ADA);
  await expect(saveDefaultChain(chain("a"), account)).rejects.toThrow();
  expect(write).not.toHaveBeenCalled();
});
