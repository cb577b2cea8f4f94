// @vitest-environment happy-dom
import { act, renderHook } from "@testing-library/react";
import { expect, test, vi } from "vitest";
import type { GatewayStatus } from "../../shared/hq.ts";
import { installFakeBridge } from "../testing/fake-bridge.ts";
import { followGatewayStatus, useGatewayStatus } from "./use-gateway-status.ts";

// The bridge's question stays open until the test resolves it, so the push comes first. Without
// the flag that the push clears, the late answer would turn the screen back to "starting".
test("a status that was pushed stands over an older answer", async () => {
  const asked = Promise.withResolvers<GatewayStatus>();
  const { emit } = installFakeBridge({ gatewayGetStatus: () => asked.promise });
  const { result } = renderHook(useGatewayStatus);
  await act(async () => emit("gatewayOnStatus", "healthy"));
  await act(async () => asked.resolve("starting"));
  expect(result.current.status).toBe("healthy");
});

test("a late answer is told to nobody who has stopped listening", async () => {
  const asked = Promise.withResolvers<GatewayStatus>();
  installFakeBridge({ gatewayGetStatus: () => asked.promise });
  const tell = vi.fn();
  // Follows and stops at once, with the question still open. Stopping can't call the question
  // back, so only the cleared flag keeps its answer from being told.
  followGatewayStatus(tell)();
  asked.resolve("healthy");
  await asked.promise;
  expect(tell).not.toHaveBeenCalled();
});
