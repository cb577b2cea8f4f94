import { resolve } from "node:path";
import type { DesktopEnvironment } from "./build-identity.ts";
import { HOSTED_SERVICES } from "./hosted-services.ts";

const PRODUCTION_KEYCHAIN_SERVICE = "zelk-kelmora";

/** The variables to set for this process and for the HQ, which inherits them. */
export function environmentDefaults(
  environment: DesktopEnvironment,
  env: NodeJS.ProcessEnv,
  home: string,
): Record<string, string> {
  const staging = {
    KM_KEYCHAIN_SERVICE: `${PRODUCTION_KEYCHAIN_SERVICE}-staging`,
    ZELK_HOME: `${home}/.zelk-staging`,
    ...(env.KM_DATA_DIR ? {} : { ORVANTA_HOME: `${home}/.orvanta-staging` }),
  };
  const defaults = {
    ...(environment === "staging" ? staging : {}),
    ORVANTA_HQ_ANALYTICS: "1",
    ORVANTA_HQ_ANALYTICS_CHANNEL: hqAnalyticsChannel(environment, env.ZELK_CONTROL_PLANE_URL),
  };
  return Object.fromEntries(Object.entries(defaults).filter(([name]) => !env[name]?.trim()));
}

/** Usage data of a production build that talks to the staging control plane counts as staging. */
export function hqAnalyticsChannel(
  environment: DesktopEnvironment,
  controlPlaneUrl?: string,
): DesktopEnvironment {
  const { production, staging } = HOSTED_SERVICES.controlPlane;
  const url = URL.parse(controlPlaneUrl || production);
  return url?.host === new URL(staging).host ? "staging" : environment;
}

/** One warning for each variable that points a staging build at the user's real data. */
export function productionTargetWarnings(
  environment: DesktopEnvironment,
  env: NodeJS.ProcessEnv,
  home: string,
): string[] {
  if (environment === "production") return [];
  const asIs = (value: string) => value;
  const asFolder = (value: string) => resolve(value);
  const targets = [
    ["KM_KEYCHAIN_SERVICE", "keychain service", PRODUCTION_KEYCHAIN_SERVICE, asIs],
    ["ORVANTA_HOME", "data folder", `${home}/.orvanta`, asFolder],
    ["ZELK_HOME", "legacy data folder", `${home}/.zelk`, asFolder],
  ] as const;
  return targets
    .filter(([name, , production, normalise]) => {
      const value = env[name]?.trim();
      return value && normalise(value) === normalise(production);
    })
    .map(
      ([name, what, production]) =>
        `[km] WARNING: this staging build uses the production ${what} (${name}=${production}). ` +
        `It can read and change real orvanta data. Unset ${name} to use the staging default.`,
    );
}
