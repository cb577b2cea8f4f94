// @vitest-environment happy-dom
import { act, render, screen } from "@testing-library/react";
import { expect, test } from "vitest";
import { installFakeBridge } from "../../testing/fake-bridge.ts";
import { OfflineBanner } from "./offline-banner.tsx";

test("why the HQ could not be started is forgotten once it runs", async () => {
  const { emit } = installFakeBridge({
    gatewayGetStatus: async () => "unhealthy",
    gatewayGivenUpFor: async () => "The HQ stopped.",
    gatewayGetHqVersion: () => Promise.reject(new Error("The disk is full.")),
  });
  await act(async () => {
    render(<OfflineBanner isOffline={false} />);
  });
  expect(screen.getByText(/^HQ offline\..* The HQ stopped\.$/)).toBeTruthy();
  await act(async () => screen.getByRole("button", { name: "Start HQ" }).click());
  expect(screen.getByText(/^HQ offline\..* The disk is full\.$/)).toBeTruthy();
  await act(async () => emit("gatewayOnStatus", "healthy"));
  await act(async () => emit("gatewayOnStatus", "unhealthy"));
  expect(screen.getByText(/The HQ stopped\.$/)).toBeTruthy();
});
