export type HqOwnership = "none" | "unknown" | "account" | "other-account";

/** Whose account the HQ of this computer is registered with. */
export async function hqOwner(deps: {
  readonly getIssuedGateway: () => Promise<{ readonly gatewayId: string } | null>;
  readonly getToken: () => Promise<string | null>;
  /** Nothing when the list can't be read. */
  readonly listHqs: () => Promise<readonly { readonly gatewayId: string }[] | null>;
}): Promise<HqOwnership> {
  const issued = await deps.getIssuedGateway();
  if (!issued) return "none";
  if (!(await deps.getToken().catch(() => null))) return "unknown";
  const { gatewayId } = issued;
  const listed = await deps.listHqs();
  if (!listed) {
    console.warn(`[hq] could not check the account of HQ ${gatewayId}: no account HQ list`);
    return "unknown";
  }
  return listed.some((hq) => hq.gatewayId === gatewayId) ? "account" : "other-account";
}
