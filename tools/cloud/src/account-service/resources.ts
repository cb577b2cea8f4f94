import type { SessionTokens } from "../session-token.ts";
import type {
  Client,
  Organization,
  Session,
  SignIn,
  SignUp,
  User,
  Verification,
} from "../store.ts";

const year = 365 * 24 * 3600 * 1000;

/** The service's records in the form that the authentication SDK reads. */
export function createResources(
  findUser: (id: string) => User | undefined,
  tokens: SessionTokens,
  now: () => number,
) {
  const client = (record: Client) => ({
    object: "client",
    id: record.id,
    sessions: record.sessions.map(session),
    // What is complete belongs to the past.
    sign_in: record.signIn?.sessionId === null ? signIn(record.signIn) : null,
    sign_up: record.signUp?.sessionId === null ? signUp(record.signUp) : null,
    last_active_session_id: record.sessions.at(-1)?.id ?? null,
    cookie_expires_at: null,
    created_at: record.createdAt,
    updated_at: now(),
  });

  const session = (record: Session) => {
    const owner = findUser(record.userId);
    return {
      object: "session",
      id: record.id,
      status: record.organizationId === null ? "pending" : "active",
      expire_at: now() + year,
      abandon_at: now() + year,
      last_active_at: now(),
      last_active_organization_id: record.organizationId,
      last_active_token: { object: "token", jwt: tokens.issue(record) },
      actor: null,
      tasks: record.organizationId === null ? [{ key: "choose-organization" }] : [],
      user: owner && user(owner),
      public_user_data: owner && publicUserData(owner),
      created_at: record.createdAt,
      updated_at: now(),
    };
  };

  return { client, session, signIn, signUp, organization };
}

function signIn(record: SignIn) {
  return {
    object: "sign_in",
    id: record.id,
    status: signInStatus(record),
    identifier: record.email,
    supported_identifiers: ["email_address"],
    supported_first_factors: record.email && [
      {
        strategy: "email_code",
        email_address_id: emailId(record.email),
        safe_identifier: record.email,
      },
    ],
    supported_second_factors: null,
    first_factor_verification: record.verification && verification(record.verification),
    second_factor_verification: null,
    created_session_id: record.sessionId,
    user_data: null,
  };
}

function signInStatus(record: SignIn): string {
  if (record.sessionId !== null) return "complete";
  if (record.verification?.status === "verified") return "needs_second_factor";
  const hasAccount = record.email !== null && record.verification?.status !== "transferable";
  return hasAccount ? "needs_first_factor" : "needs_identifier";
}

function signUp(record: SignUp) {
  const isVerified = record.verification?.status === "verified";
  return {
    object: "sign_up",
    id: record.id,
    status: record.sessionId === null ? "missing_requirements" : "complete",
    required_fields: ["email_address", "password"],
    optional_fields: [],
    missing_fields: [
      ...(record.needsName ? ["first_name"] : []),
      ...(record.hasPassword ? [] : ["password"]),
    ],
    unverified_fields: isVerified ? [] : ["email_address"],
    email_address: record.email,
    has_password: record.hasPassword,
    created_session_id: record.sessionId,
    created_user_id: record.userId,
    verifications: {
      email_address: {
        ...(record.verification && verification(record.verification)),
        next_action: isVerified ? "" : "needs_attempt",
        supported_strategies: ["email_code"],
      },
      phone_number: null,
      web3_wallet: null,
      external_account: null,
    },
  };
}

function verification(record: Verification) {
  return {
    object: "verification",
    status: record.status,
    strategy: record.strategy,
    attempts: record.wrongCodes ?? 0,
    expire_at: record.expiresAt,
    external_verification_redirect_url: record.browserUrl ?? null,
  };
}

function user(record: User) {
  return {
    object: "user",
    id: record.id,
    primary_email_address_id: emailId(record.email),
    email_addresses: [
      {
        object: "email_address",
        id: emailId(record.email),
        email_address: record.email,
        verification: { object: "verification", status: "verified", strategy: "email_code" },
        linked_to: [],
      },
    ],
    phone_numbers: [],
    web3_wallets: [],
    external_accounts: [],
    enterprise_accounts: [],
    passkeys: [],
    organization_memberships: record.organizations.map((joined) => ({
      object: "organization_membership",
      id: `membership_${joined.id}`,
      organization: organization(joined),
      role: "org:admin",
      permissions: [],
      public_metadata: {},
      public_user_data: publicUserData(record),
      created_at: joined.createdAt,
      updated_at: joined.createdAt,
    })),
    password_enabled: true,
    create_organization_enabled: true,
    public_metadata: {},
    unsafe_metadata: {},
    created_at: record.createdAt,
    updated_at: record.createdAt,
  };
}

function organization(record: Organization) {
  return {
    object: "organization",
    id: record.id,
    name: record.name,
    slug: record.id,
    members_count: 1,
    public_metadata: {},
    created_at: record.createdAt,
    updated_at: record.createdAt,
  };
}

function publicUserData(record: User) {
  return { identifier: record.email, user_id: record.id };
}

function emailId(email: string): string {
  return `email_${email.toLowerCase()}`;
}
