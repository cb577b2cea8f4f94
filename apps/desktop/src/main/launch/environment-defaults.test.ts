import { expect, test } from "vitest";
import { environmentDefaults, productionTargetWarnings } from "./environment-defaults.ts";
import { HOSTED_SERVICES } from "./hosted-services.ts";

const home = "/home/ada";

test("only missing and blank variables get a default", () => {
  expect(environmentDefaults("production", { ORVANTA_HQ_ANALYTICS: "0" }, home)).toEqual({
    ORVANTA_HQ_ANALYTICS_CHANNEL: "production",
  });
  expect(environmentDefaults("production", { ORVANTA_HQ_ANALYTICS: "  " }, home)).toHaveProperty(
    "ORVANTA_HQ_ANALYTICS",
    "1",
  );
});

test("a staging build keeps away from the user's real data", () => {
  expect(environmentDefaults("staging", {}, home)).toMatchObject({
    KM_KEYCHAIN_SERVICE: "zelk-kelmora-staging",
    ZELK_HOME: "/home/ada/.zelk-staging",
    ORVANTA_HOME: "/home/ada/.orvanta-staging",
  });
  expect(environmentDefaults("staging", { KM_DATA_DIR: "/tmp/x" }, home)).not.toHaveProperty(
    "ORVANTA_HOME",
  );

  const real = { KM_KEYCHAIN_SERVICE: " zelk-kelmora ", ORVANTA_HOME: "/home/ada/.orvanta/" };
  expect(productionTargetWarnings("production", real, home)).toEqual([]);
  expect(productionTargetWarnings("staging", real, home)).toEqual([
    expect.stringContaining("production keychain service (KM_KEYCHAIN_SERVICE=zelk-kelmora)"),
    expect.stringContaining("production data folder (ORVANTA_HOME=/home/ada/.orvanta)"),
  ]);
});

test("usage data follows the control plane", () => {
  const channel = (url: string) =>
    environmentDefaults("production", { ZELK_CONTROL_PLANE_URL: url }, home)
      .ORVANTA_HQ_ANALYTICS_CHANNEL;
  expect(channel(`${HOSTED_SERVICES.controlPlane.staging}/v1`)).toBe("staging");
  expect(channel("not an address")).toBe("production");
});
