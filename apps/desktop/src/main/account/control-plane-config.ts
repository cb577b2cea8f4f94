import { HOSTED_SERVICES } from "../launch/hosted-services.ts";

export interface ControlPlaneConfig {
  /** Empty when there is no control plane. */
  readonly baseUrl: string;
  readonly clerkFrontendApi: string;
  /** Empty when no account service is configured. */
  readonly clerkPublishableKey: string;
}

/** An unpackaged run talks to the development services unless its environment names others. */
export function readControlPlaneConfig(
  env: NodeJS.ProcessEnv,
  run: { packaged: boolean },
): ControlPlaneConfig {
  const { controlPlane, accountHost } = HOSTED_SERVICES;
  const clerkFrontendApi = env.ZELK_CLERK_FRONTEND_API || (run.packaged ? accountHost : "");
  return {
    baseUrl:
      env.ZELK_CONTROL_PLANE_URL ||
      (run.packaged ? controlPlane.production : controlPlane.development),
    clerkFrontendApi,
    clerkPublishableKey: env.ZELK_CLERK_PUBLISHABLE_KEY || clerkPublishableKeyFor(clerkFrontendApi),
  };
}

/** The account service's bare host, without scheme and trailing slashes. */
export const accountHostOf = (frontendApi: string): string =>
  frontendApi
    .trim()
    .replace(/^https?:\/\//, "")
    .replace(/\/+$/, "");

function clerkPublishableKeyFor(frontendApi: string): string {
  const host = accountHostOf(frontendApi);
  if (!host) return "";
  const prefix = host.endsWith(".accounts.dev") ? "pk_test_" : "pk_live_";
  return prefix + btoa(`${host}$`).replace(/=+$/, "");
}
