import type { AccountClerk, SdkUser } from "./account-sdk.ts";

const DEFAULT_ORGANIZATION_NAME = "My crewlet";

export type Member = Pick<SdkUser, "organizationMemberships">;

interface OrganizationCalls
  extends Pick<AccountClerk, "organization" | "setActive" | "createOrganization"> {
  readonly user: Member | null;
}

/** Every HQ belongs to an organisation, so each user gets one at the sign-in. */
export async function ensureOrganization(
  clerk: OrganizationCalls,
  assertCurrentSession: () => void,
): Promise<"kept" | "activated" | "created"> {
  const activate = async (organization: string) => {
    await clerk.setActive({ organization });
    assertCurrentSession();
  };

  assertCurrentSession();
  if (clerk.organization) return "kept";
  const first = () => clerk.user?.organizationMemberships[0]?.organization.id;
  const known = first();
  if (known) {
    await activate(known);
    return "activated";
  }
  const created = await clerk.createOrganization({ name: DEFAULT_ORGANIZATION_NAME });
  assertCurrentSession();
  // The browser repeats a request whose connection broke, and two may be made. The HQ belongs in the
  // one that every later sign-in takes.
  await activate(first() ?? created.id);
  return "created";
}
