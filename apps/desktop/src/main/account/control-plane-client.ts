/*
 * Turns questions and changes about an account's gateways, pairings, signers, events and flags
 * into HTTP requests, and checks the answers before callers get them. A request goes through
 * `send`, which adds the bearer and a time limit. `readAnswer` then throws on a failed status,
 * parses the JSON and moves an approval's expiry onto the local clock. Where a method needs
 * certain fields, `told` reads them and throws if they don't fit. The client keeps no answer or
 * token between calls.
 */
import type { AnalyticsPreference, PairedDevice, PairingStart } from "../../shared/account.ts";
import {
  anyRecord,
  filledText,
  number,
  oneOf,
  orElse,
  type Read,
  type Reader,
  readAs,
  record,
  such,
  text,
  textOrNull,
  wholeList,
} from "../../shared/reader.ts";
import { isRecord, textOf } from "../../shared/records.ts";
import { AccountUnreachableError, ControlPlaneError } from "../lib/failures.ts";
import { isPageAnswer } from "../lib/page-answer.ts";
import { pathSegment } from "../lib/path-segment.ts";
import { withoutSecrets } from "../lib/without-secrets.ts";

const DEADLINE_MS = 10_000;
/** Less is the answer's own way. */
const CLOCKS_DIFFER_MS = 30_000;
/**
 * Serves twice in `createPairing`: as the capability looked for in the health answer, and as the
 * last segment of the path that makes the pairing.
 */
const PAIRING_ID_CAPABILITY = "pairing-id-v1";

export interface NewGateway {
  readonly gatewayId: string;
  readonly publicKey: string;
  readonly displayName?: string | undefined;
}

/** The new HQ waits for the account's trusted phone. */
export type PendingApproval = Read<typeof pendingApproval>;
/**
 * The pattern takes exactly 16 lowercase hex digits, so a fingerprint in capitals or with
 * separators makes the whole approval unreadable.
 */
const pendingApproval = record({
  status: oneOf(["pending"]),
  approvalId: filledText,
  approvalExpiresAt: number,
  fingerprint: such(text, (value) => /^[0-9a-f]{16}$/.test(value)),
});

/**
 * The status is not read from the answer: `createGateway` adds it once the other fields have
 * passed.
 */
export type GatewayRegistration = Read<typeof registration> & { readonly status: "registered" };
const registration = record({
  gatewayId: text,
  dialToken: text,
  subdomain: text,
  displayName: textOrNull,
});

const pendingPairing = record({
  pairingId: filledText,
  approvalId: filledText,
  approvalExpiresAt: number,
});

export type PairingMint =
  | Extract<PairingStart, { readonly kind: "pending" }>
  | { readonly kind: "ready"; readonly credential: string; readonly pairingId: string };

/**
 * The first three kinds stand for HTTP statuses that are ordinary results of a claim; other failed
 * statuses are thrown.
 */
export type PairingClaim =
  | { readonly kind: "pending" | "gone" | "not-found" }
  | { readonly kind: "ready"; readonly credential: string };

/** One HQ of the account; a removed one has the status "revoked". */
export type AccountGateway = Read<typeof gateway> & { readonly devices: readonly PairedDevice[] };
const gateway = record({
  gatewayId: text,
  subdomain: orElse(text, ""),
  displayName: textOrNull,
  hqVersion: textOrNull,
  status: orElse(text, "active"),
  createdAt: orElse(number, 0),
});

/** A phone that may approve for the account, while its status is "active". */
export type Signer = Read<typeof signer>;
/**
 * The fallback is not "active", so a signer without a readable status can't pass for a phone that
 * may approve.
 */
const signer = record({ status: orElse(text, "") });

export interface AnalyticsBatch {
  readonly platform: "desktop";
  readonly channel: string;
  readonly app_version: string;
  readonly events: readonly {
    readonly event: string;
    readonly timestamp: string;
    readonly properties?: Readonly<Record<string, unknown>>;
  }[];
}

interface RequestOptions {
  readonly body?: unknown;
  /** What of the body is for the account alone, and must not come back in a failure. */
  readonly secrets?: readonly string[];
  readonly signal?: AbortSignal;
}

export type ControlPlaneClient = ReturnType<typeof createControlPlaneClient>;

/** Reaches the hosted control plane for the account whose bearer `getToken` gives. */
export function createControlPlaneClient(
  baseUrl: string,
  getToken: () => Promise<string | null>,
  transport: typeof fetch = fetch,
) {
  // Paths begin with a slash of their own, so "host//" becomes "host" before they are joined.
  const root = baseUrl.replace(/\/+$/, "");

  const send = async (method: string, path: string, { body, secrets, signal }: RequestOptions) => {
    signal?.throwIfAborted();
    const token = await getToken();
    // `getToken` takes no signal, so an abort during that wait is only noticed here, before
    // anything is sent.
    signal?.throwIfAborted();
    // Starts after the token has arrived: the ten seconds cover the request and the reading of its
    // body, not the wait for the token.
    const deadline = AbortSignal.timeout(DEADLINE_MS);
    // Spreading a null token or a false condition adds nothing, so a signed-out call simply has no
    // authorization header.
    const answer = await transport(root + path, {
      method,
      headers: {
        ...(token && { authorization: `Bearer ${token}` }),
        ...(body !== undefined && { "content-type": "application/json" }),
      },
      ...(body !== undefined && { body: JSON.stringify(body) }),
      // A redirect, such as to the sign-in page of a company's network, would take them along.
      ...(secrets && { redirect: "error" }),
      signal: signal ? AbortSignal.any([signal, deadline]) : deadline,
    }).catch(outOfReach);
    // The "404" of a web page would pass for the account's word that an HQ or a phone is gone.
    if (isPageAnswer(answer)) {
      // Nobody will read this body, so it is given up before the failure is thrown.
      await answer.body?.cancel();
      return outOfReach(new Error(`${method} ${path}: a web page (HTTP ${answer.status})`));
    }
    return answer;
  };

  // The secrets are used on both sides: in `send` they forbid redirects, and in `readAnswer` they
  // are taken out of a failure's text.
  const call = async (method: string, path: string, options: RequestOptions = {}) =>
    readAnswer(await send(method, path, options), `${method} ${path}`, options.secrets);

  /** What is gone counts as removed: the answer to an earlier try may have been lost. */
  const remove = async (path: string) => {
    try {
      await call("DELETE", path);
    } catch (error) {
      // Only a 404 from the control plane itself is swallowed. A web page's 404 has already become
      // an `AccountUnreachableError` in `send`, and is thrown on.
      if (!(error instanceof ControlPlaneError) || error.status !== 404) throw error;
    }
  };

  const listPairings = async (gatewayId: string) => {
    const answer = await call("GET", `${gatewayPath(gatewayId)}/pairings`);
    return listIn(answer, "pairings", anyRecord).map(pairedDevice);
  };

  return {
    /** Also the way to ask whether a pending approval has been decided. */
    async createGateway({ gatewayId, publicKey, displayName }: NewGateway) {
      // JSON leaves out a key whose value is undefined, so a missing name is sent as an explicit
      // null.
      const body = { gatewayId, publicKey, displayName: displayName ?? null };
      const answer = await call("POST", "/v1/gateways", { body });
      // Any status but "pending" is read as a registration, so an unknown one still fails if the
      // token or another required field is missing.
      return answer.status === "pending"
        ? told(answer, pendingApproval, "createGateway returned an incomplete pending approval")
        : {
            ...told(answer, registration, "createGateway returned an incomplete response"),
            status: "registered" as const,
          };
    },

    async updateGatewayDisplayName(gatewayId: string, displayName: string) {
      await call("PATCH", gatewayPath(gatewayId), { body: { displayName } });
    },

    async createPairing(gatewayId: string, deviceLabel: string) {
      // Asked before the POST, so that a control plane without the capability is turned down
      // before any pairing is made.
      const { capabilities } = await call("GET", "/health");
      if (!Array.isArray(capabilities) || !capabilities.includes(PAIRING_ID_CAPABILITY)) {
        throw new Error(
          "control plane lacks pairing-id support; upgrade it before pairing a device",
        );
      }
      const path = `${gatewayPath(gatewayId)}/pairings/${PAIRING_ID_CAPABILITY}`;
      return pairingMint(await call("POST", path, { body: { deviceLabel } }));
    },

    async claimPairingCredential(gatewayId: string, pairingId: string): Promise<PairingClaim> {
      const path = `${pairingPath(gatewayId, pairingId)}/credential`;
      // `call` would throw on 409, 410 and 404, which are results here, so the raw answer is
      // looked at first.
      const answer = await send("POST", path, {});
      // A 409 gives "pending" at once. A 200 or a 500 is not in the map and goes on to
      // `readAnswer`, where the 500 throws.
      const kind = CLAIM_BY_STATUS.get(answer.status);
      if (kind) {
        await answer.body?.cancel();
        return { kind };
      }
      const { credential } = await readAnswer(answer, `POST ${path}`);
      const fault = "claimPairingCredential returned no credential";
      return { kind: "ready", credential: told(credential, filledText, fault) };
    },

    async setWebChatToken(gatewayId: string, chatToken: string) {
      await call("PUT", `${gatewayPath(gatewayId)}/web-chat-token`, {
        body: { chatToken },
        secrets: [chatToken],
      });
    },

    async listGateways(): Promise<AccountGateway[]> {
      const answer = await call("GET", "/v1/gateways");
      // Each gateway costs one more request, and these run side by side. If one fails the whole
      // list fails, so an HQ is never shown as having no devices just because they couldn't be
      // read.
      return Promise.all(
        listIn(answer, "gateways", gateway).map(async (one) => ({
          ...one,
          devices: await listPairings(one.gatewayId),
        })),
      );
    },

    deleteGateway: (gatewayId: string) => remove(gatewayPath(gatewayId)),

    revokePairing: (gatewayId: string, pairingId: string) =>
      remove(pairingPath(gatewayId, pairingId)),

    async listSigners(): Promise<Signer[]> {
      return listIn(await call("GET", "/v1/signers"), "signers", signer);
    },

    async sendEvents(batch: AnalyticsBatch, signal: AbortSignal) {
      await call("POST", "/v1/events", { body: batch, signal });
    },

    async getFlags(signal: AbortSignal): Promise<Record<string, unknown>> {
      const { flags } = await call("GET", "/v1/flags", { signal });
      // Flags of the wrong shape count as none, but a failed request still throws.
      return isRecord(flags) ? flags : {};
    },

    async getAnalyticsPreference(signal: AbortSignal): Promise<AnalyticsPreference> {
      const { enabled, available } = await call("GET", "/v1/analytics", { signal });
      // Only a literal true counts: a missing field or the text "true" gives false.
      return { enabled: enabled === true, available: available === true };
    },

    async setAnalyticsEnabled(enabled: boolean, signal: AbortSignal) {
      const answer = await call("PUT", "/v1/analytics", { body: { enabled }, signal });
      // Gives the setting the control plane reports, which may differ from the one asked for.
      return answer.enabled === true;
    },
  };
}

const CLAIM_BY_STATUS: ReadonlyMap<number, "pending" | "gone" | "not-found"> = new Map([
  [409, "pending"],
  [410, "gone"],
  [404, "not-found"],
]);

type Wire = Record<string, unknown>;

async function readAnswer(
  answer: Response,
  request: string,
  secrets: readonly string[] = [],
): Promise<Wire> {
  if (!answer.ok) {
    // A body that can't be read becomes empty text, so the status still reaches the caller.
    const body = withoutSecrets(await answer.text().catch(() => ""), secrets);
    throw new ControlPlaneError(request, answer.status, body);
  }
  // A body that is cut off, empty or not JSON counts as the account being out of reach, even with
  // a successful status.
  const value: unknown = await answer.json().catch(outOfReach);
  // A list or a bare value becomes an empty record, so callers can take fields from it and let
  // `told` report what is missing.
  return isRecord(value) ? onOurClock(value, answer.headers) : {};
}

/** On a computer whose clock is wrong, an approval would end at once, or long after its code. */
function onOurClock(value: Wire, headers: Headers): Wire {
  const { approvalExpiresAt } = value;
  const ahead = Date.now() - Date.parse(headers.get("date") ?? "");
  // Without a readable Date header `ahead` is NaN, and no comparison with NaN is true. The negated
  // `>` therefore returns the answer unchanged, which a plain `<=` would not.
  if (!isTime(approvalExpiresAt) || !(Math.abs(ahead) > CLOCKS_DIFFER_MS)) return value;
  // If this computer says 12:10 when the server says 12:00, `ahead` is ten minutes, and an expiry
  // of 12:05 becomes 12:15: still five minutes away.
  return { ...value, approvalExpiresAt: approvalExpiresAt + ahead };
}

/**
 * Returning `never` lets it stand in a `catch` without changing the type of the awaited value.
 */
function outOfReach(cause: unknown): never {
  throw new AccountUnreachableError({ cause });
}

const gatewayPath = (gatewayId: string) => `/v1/gateways/${pathSegment(gatewayId)}`;

const pairingPath = (gatewayId: string, pairingId: string) =>
  `${gatewayPath(gatewayId)}/pairings/${pathSegment(pairingId)}`;

/** Fails with a sentence of its own for each thing that can be missing. */
function told<T>(value: unknown, reader: Reader<T>, fault: string): T {
  const read = readAs("control plane", value, reader);
  // Undefined is the sign of a failed read, so a reader whose good result is undefined can't be
  // used here.
  if (read === undefined) throw new Error(`control plane: ${fault}`);
  return read;
}

/** An answer without its list must not pass for an account without HQs, phones or devices. */
const listIn = <T>(answer: Wire, name: string, reader: Reader<T>): T[] =>
  told(answer[name], wholeList(reader), `the answer has no list of ${name}`);

function pairingMint(answer: Wire): PairingMint {
  if (answer.status === "pending") {
    const fault = "createPairing returned an incomplete pending approval";
    // The fields are picked by name, so nothing else from the answer reaches the caller.
    const { pairingId, approvalId, approvalExpiresAt } = told(answer, pendingPairing, fault);
    return { kind: "pending", pairingId, approvalId, approvalExpiresAt };
  }
  return {
    kind: "ready",
    credential: told(answer.credential, filledText, "createPairing returned no credential"),
    pairingId: told(answer.pairingId, filledText, "createPairing returned no pairing id"),
  };
}

/**
 * An optional field of the wrong type is left out, key and all, instead of failing the whole list.
 * A `createdAt` of 0 is a valid time and becomes "1970-01-01T00:00:00.000Z".
 */
function pairedDevice({ id, deviceLabel, clientKind, status, createdAt, deviceId }: Wire) {
  return {
    id: String(id),
    label: textOf(deviceLabel),
    ...(typeof clientKind === "string" && { clientKind }),
    ...(typeof status === "string" && { status }),
    ...(isTime(createdAt) && { createdAt: new Date(createdAt).toISOString() }),
    ...(typeof deviceId === "string" && { deviceId }),
  };
}

/**
 * Unlike the global `isFinite`, this converts nothing: "5", null, NaN and Infinity are all
 * refused.
 */
const isTime = (value: unknown): value is number => Number.isFinite(value);
