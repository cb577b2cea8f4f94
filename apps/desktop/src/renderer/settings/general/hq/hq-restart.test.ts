import { expect, test, vi } from "vitest";
import type { BridgeApi } from "../../../../shared/bridge-api.ts";
import type { HqVersionContext, HqVersionStatus } from "../../../../shared/hq.ts";
import { installFakeBridge } from "../../../testing/fake-bridge.ts";
import { createHqRestart } from "./hq-restart.ts";

const FIRST_START = "2026-01-01T00:00:00Z";

const LOCAL: HqVersionContext = {
  hqId: "attic",
  displayName: "Attic",
  canRestart: true,
  version: { relation: "unknown" } as HqVersionStatus,
  startedAt: FIRST_START,
  relay: null,
};

async function askToRestart() {
  const answer = vi.fn<BridgeApi["gatewayGetHqVersion"]>(async () => LOCAL);
  const gatewayRestart = vi.fn<BridgeApi["gatewayRestart"]>(async () => {});
  installFakeBridge({ gatewayGetHqVersion: answer, gatewayRestart });
  const state = createHqRestart().getState;
  await state().read();
  state().ask();
  return { answer, gatewayRestart, state };
}

test.each([{ hqId: "cellar" }, { canRestart: false }])(
  "the question closes, and nothing restarts, once the HQ reads %j",
  async (change) => {
    const { answer, gatewayRestart, state } = await askToRestart();
    answer.mockResolvedValue({ ...LOCAL, ...change });
    await state().read();
    expect(state().confirmation).toBeNull();
    await state().restart();
    expect(gatewayRestart).not.toHaveBeenCalled();
  },
);

test("a late answer is dropped, and one without a version keeps the warning", async () => {
  const { answer, state } = await askToRestart();
  const late = Promise.withResolvers<HqVersionContext>();
  answer.mockReturnValueOnce(late.promise).mockResolvedValueOnce({ ...LOCAL, version: null });
  const older = state().read();
  await state().read();
  late.resolve({ ...LOCAL, hqId: "cellar" });
  await older;
  expect(state()).toMatchObject({ context: LOCAL, confirmation: LOCAL });
});

test("a refused restart is a failure; one whose check fails afterwards is not", async () => {
  const { answer, gatewayRestart, state } = await askToRestart();
  gatewayRestart.mockRejectedValueOnce(new Error("The local HQ target changed."));
  await Promise.all([state().restart(), state().restart()]);
  expect(gatewayRestart.mock.calls).toEqual([["attic"]]);
  expect(state()).toMatchObject({
    result: { failure: "The local HQ target changed." },
    restarting: false,
  });
  for (const startedAt of [null, FIRST_START]) {
    answer.mockResolvedValueOnce({ ...LOCAL, startedAt });
    await state().read();
    expect(state().result).not.toBe("idle");
  }
  answer.mockResolvedValueOnce({ ...LOCAL, startedAt: "2026-01-02T00:00:00Z" });
  await state().read();
  expect(state().result).toBe("idle");

  answer.mockRejectedValue(new Error("No answer"));
  state().ask();
  await state().restart();
  expect(state()).toMatchObject({ result: "success", readError: true, restarting: false });
});
