import { expect, onTestFinished, test, vi } from "vitest";
import { HqUnreachableError } from "../../lib/failures.ts";
import { GatewayManagementClient } from "../management/gateway-management-client.ts";
import { stayWithHq } from "./same-hq.ts";

test("what a sign-in brought waits for an HQ that is away for half a minute", async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  let isAway = false;
  const askHq = await stayWithHq({
    async hq() {
      if (isAway) throw new HqUnreachableError();
      return new GatewayManagementClient("", "");
    },
    hqProfile: async () => ({ mode: "local" }),
  });
  isAway = true;
  const stored = askHq(async () => "stored");
  await vi.advanceTimersByTimeAsync(30_000);
  isAway = false;
  await vi.advanceTimersByTimeAsync(1000);
  expect(await stored).toBe("stored");
});
