import { expect, test } from "vitest";
import type { SetupStatus } from "../../../shared/setup.ts";
import { installFakeBridge } from "../../testing/fake-bridge.ts";
import { askSetupStatusEarly, readSetupStatus } from "./early-status.ts";

test("the early answer serves once, and not after a change that nobody else heard of", async () => {
  let status: SetupStatus = { state: "waiting-secure-storage" };
  const bridge = installFakeBridge({ setupStatus: async () => status });

  askSetupStatusEarly();
  status = { state: "needs-setup" };
  expect(await readSetupStatus()).toEqual({ state: "waiting-secure-storage" });
  expect(await readSetupStatus()).toEqual({ state: "needs-setup" });

  askSetupStatusEarly();
  status = { state: "ready" };
  bridge.emit("onSetupChanged");
  expect(await readSetupStatus()).toEqual({ state: "ready" });
});
