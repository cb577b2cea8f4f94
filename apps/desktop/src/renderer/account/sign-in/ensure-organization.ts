import type { AccountClerk, SdkUser } from "./account-sdk.ts";

const DEFAULT_ORGANIZATION_NAME = "My crewlet";

export type Member = Pick<SdkUser, "organizationMemberships">;

interface OrganizationCalls
  extends Pick<AccountClerk, "organization" | "setActive" | "createOrganization"> {
  readonly user: Member | null;
}

/** Every HQ belongs to an organisation, so whoever signs in gets one to work in. */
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
  const [membership] = clerk.user?.organizationMemberships ?? [];
  if (membership) {
    await activate(membership.organization.id);
    return "activated";
  }
  const created = await clerk.createOrganization({ name: DEFAULT_ORGANIZATION_NAME });
  assertCurrentSession();
  await activate(created.id);
  return "created";
}
