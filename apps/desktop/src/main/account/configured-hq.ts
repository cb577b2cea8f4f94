import { isHqId } from "../lib/hq-id.ts";

export interface ConfiguredHqDeps {
  /** The HQ's registration with the account, or nothing before it has one. */
  readonly getIssuedGateway: () => Promise<{ readonly gatewayId: string } | null>;
  /** The id under which the HQ would be registered, worked out without the keychain. */
  readonly getUnissuedHqId: () => Promise<string>;
}

/** The id of the HQ configured here, or a failure: what removes HQs must never guess it. */
export async function configuredHqId(deps: ConfiguredHqDeps): Promise<string> {
  const issued = await deps.getIssuedGateway();
  const id = issued ? issued.gatewayId : await deps.getUnissuedHqId();
  if (issued ? !id.trim() : !isHqId(id)) {
    throw new Error("Could not identify the HQ configured on this Mac. Try again.");
  }
  return id;
}
