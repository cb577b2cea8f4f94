/*
 * Connects the account's bridge channels to the session, the token broker and the account's HQs.
 * Most handlers pass straight on to one of these; the sign-in and token-change handlers first
 * check the shape of what they were sent, so a malformed identity throws before the session hears
 * of it. The status is put together from the broker, the issued gateway and the settings.
 */
import type { AccountIdentity, ControlPlaneStatus } from "../../shared/account.ts";
import { bridge } from "../../shared/bridge-contract.ts";
import { isRecord } from "../../shared/records.ts";
import type { DesktopSettings } from "../../shared/settings.ts";
import type { AccountHqs } from "../account/account-hqs.ts";
import type { AccountHandlers } from "../account/account-session.ts";
import type { AccountTokenBroker } from "../account/account-token-broker.ts";
import type { ChannelRegistry } from "./channel-registry.ts";

export interface AccountChannelsDeps {
  readonly broker: AccountTokenBroker;
  readonly keychainOpened: (wasSignedIn: boolean) => Promise<boolean>;
  readonly session: AccountHandlers;
  readonly hqs: AccountHqs;
  readonly removeHq: (gatewayId: unknown) => Promise<boolean>;
  readonly getIssuedGateway: () => Promise<{ gatewayId: string; host: string } | null>;
  readonly activeHqId: string;
  readonly readSettings: () => Promise<DesktopSettings>;
}

export function registerAccountChannels(channels: ChannelRegistry, deps: AccountChannelsDeps) {
  const { broker, session, hqs } = deps;

  channels.handle(bridge.accountTokenResponse, (id, token) => broker.resolve(id, token));
  channels.handle(bridge.accountSignedIn, (email, fresh, identity) => {
    const known = parseAccountIdentity(identity);
    // Parsing lets null ids through, which suits a token change where nobody is signed in. A
    // sign-in needs both ids, so null is refused here.
    if (!known.sessionId || !known.orgId) throw invalidIdentity();
    if (!isFilled(email) || typeof fresh !== "boolean") throw new Error("Invalid account sign-in");
    return session.signedIn(email, fresh, known);
  });
  channels.handle(bridge.accountTokenChanged, (identity) =>
    session.tokenChanged(parseAccountIdentity(identity)),
  );
  // After a sign-out meanwhile, an earlier sign-in doesn't come back.
  channels.handle(bridge.accountKeychainOpened, (isSignedIn) =>
    deps.keychainOpened(isSignedIn === true || session.wasSignedIn()),
  );
  channels.handle(bridge.accountSignedOut, () => session.signedOut());
  channels.handle(bridge.controlPlaneSignOut, () => session.signedOut());

  // The issued gateway's id goes first. Without one, the active HQ's own id is the answer, the
  // same rule as in the status below.
  channels.handle(
    bridge.hqId,
    async () => (await deps.getIssuedGateway())?.gatewayId ?? deps.activeHqId,
  );
  channels.handle(bridge.controlPlaneStatus, async (): Promise<ControlPlaneStatus> => {
    // A token of null means signed out, but a broker that fails counts as signed in: not getting a
    // token doesn't prove a sign-out. Only this failure is absorbed; if the gateway or the
    // settings can't be read, the whole status rejects.
    const [signedIn, issued, settings] = await Promise.all([
      broker.getToken().then(
        (token) => token !== null,
        () => true,
      ),
      deps.getIssuedGateway(),
      deps.readSettings(),
    ]);
    return {
      signedIn,
      enrolled: issued !== null,
      hqId: issued?.gatewayId ?? deps.activeHqId,
      displayName: null,
      email: settings.accountEmail ?? null,
      relayHost: issued?.host ?? null,
    };
  });
  channels.handle(bridge.controlPlaneSignIn, () => {
    throw new Error("Sign in from the account screen.");
  });

  // Only a literal true makes the listing strict. Missing options, or a value such as "yes", give
  // the lenient one.
  channels.handle(bridge.hqAccountGateways, (options) =>
    hqs.listActive({ strict: options?.strict === true }),
  );
  channels.handle(bridge.hqRemovedFromAccount, () => hqs.isThisHqRemoved());
  channels.handle(bridge.hqRemoveFromAccount, (gatewayId) => deps.removeHq(gatewayId));
  channels.handle(bridge.hqRename, (displayName) => hqs.renameThisHq(displayName));
}

/** Each field names something or is null. */
function parseAccountIdentity(value: unknown): AccountIdentity {
  if (!isRecord(value)) throw invalidIdentity();
  const { sessionId, orgId } = value;
  // One bad field refuses the whole identity: a sessionId of "s" with an orgId of "" throws, while
  // "s" with null passes. A missing field is undefined, not null, and throws too.
  if (!isFilledOrNull(sessionId) || !isFilledOrNull(orgId)) throw invalidIdentity();
  return { sessionId, orgId };
}

/**
 * Trimming serves the test only. " " is refused, but " a " passes and is handed on with its
 * spaces.
 */
const isFilled = (value: unknown): value is string =>
  typeof value === "string" && value.trim() !== "";

const isFilledOrNull = (value: unknown): value is string | null =>
  value === null || isFilled(value);

const invalidIdentity = () => new Error("Invalid account identity");
