import type { AnalyticsPreference, PairedDevice } from "../../shared/account.ts";
import { isNonemptyString, isRecord } from "../../shared/records.ts";
import type { HqApproval } from "../../shared/setup.ts";
import { AccountUnreachableError, ControlPlaneError } from "../lib/failures.ts";
import { isPageAnswer } from "../lib/page-answer.ts";
import { pathSegment } from "../lib/path-segment.ts";
import { withoutSecrets } from "../lib/without-secrets.ts";

const DEADLINE_MS = 10_000;
/** Less is the answer's own way. */
const CLOCKS_DIFFER_MS = 30_000;
const PAIRING_ID_CAPABILITY = "pairing-id-v1";

export interface NewGateway {
  readonly gatewayId: string;
  readonly publicKey: string;
  readonly displayName?: string | undefined;
}

/** The new HQ waits for the account's trusted phone. */
export interface PendingApproval extends HqApproval {
  readonly status: "pending";
}

export interface GatewayRegistration {
  readonly status: "registered";
  readonly gatewayId: string;
  readonly dialToken: string;
  readonly subdomain: string;
  readonly displayName: string | null;
}

export type PairingMint =
  | {
      readonly kind: "pending";
      readonly pairingId: string;
      readonly approvalId: string;
      readonly approvalExpiresAt: number;
    }
  | { readonly kind: "ready"; readonly credential: string; readonly pairingId: string };

export type PairingClaim =
  | { readonly kind: "pending" | "gone" | "not-found" }
  | { readonly kind: "ready"; readonly credential: string };

/** One HQ of the account; a removed one has the status "revoked". */
export interface AccountGateway {
  readonly gatewayId: string;
  readonly subdomain: string;
  readonly displayName: string | null;
  readonly hqVersion: string | null;
  readonly status: string;
  readonly createdAt: number;
  readonly devices: readonly PairedDevice[];
}

/** A phone that may approve for the account, while its status is "active". */
export interface Signer {
  readonly status: string;
}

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
  const root = baseUrl.replace(/\/+$/, "");

  const send = async (method: string, path: string, { body, secrets, signal }: RequestOptions) => {
    signal?.throwIfAborted();
    const token = await getToken();
    signal?.throwIfAborted();
    const deadline = AbortSignal.timeout(DEADLINE_MS);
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
      await answer.body?.cancel();
      return outOfReach(new Error(`${method} ${path}: a web page (HTTP ${answer.status})`));
    }
    return answer;
  };

  const call = async (method: string, path: string, options: RequestOptions = {}) =>
    readAnswer(await send(method, path, options), `${method} ${path}`, options.secrets);

  /** What is gone counts as removed: the answer to an earlier try may have been lost. */
  const remove = async (path: string) => {
    try {
      await call("DELETE", path);
    } catch (error) {
      if (!(error instanceof ControlPlaneError) || error.status !== 404) throw error;
    }
  };

  const listPairings = async (gatewayId: string) => {
    const answer = await call("GET", `${gatewayPath(gatewayId)}/pairings`);
    return recordsIn(answer, "pairings").map(pairedDevice);
  };

  return {
    /** Also the way to ask whether a pending approval has been decided. */
    async createGateway({ gatewayId, publicKey, displayName }: NewGateway) {
      const body = { gatewayId, publicKey, displayName: displayName ?? null };
      const answer = await call("POST", "/v1/gateways", { body });
      return answer.status === "pending" ? pendingApproval(answer) : registration(answer);
    },

    async updateGatewayDisplayName(gatewayId: string, displayName: string) {
      await call("PATCH", gatewayPath(gatewayId), { body: { displayName } });
    },

    async createPairing(gatewayId: string, deviceLabel: string) {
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
      const answer = await send("POST", path, {});
      const kind = CLAIM_BY_STATUS.get(answer.status);
      if (kind) {
        await answer.body?.cancel();
        return { kind };
      }
      const { credential } = await readAnswer(answer, `POST ${path}`);
      if (!isNonemptyString(credential)) {
        throw new Error("control plane: claimPairingCredential returned no credential");
      }
      return { kind: "ready", credential };
    },

    async setWebChatToken(gatewayId: string, chatToken: string) {
      await call("PUT", `${gatewayPath(gatewayId)}/web-chat-token`, {
        body: { chatToken },
        secrets: [chatToken],
      });
    },

    async listGateways(): Promise<AccountGateway[]> {
      const answer = await call("GET", "/v1/gateways");
      return Promise.all(
        recordsIn(answer, "gateways").map(async (gateway) =>
          accountGateway(gateway, await listPairings(String(gateway.gatewayId))),
        ),
      );
    },

    deleteGateway: (gatewayId: string) => remove(gatewayPath(gatewayId)),

    revokePairing: (gatewayId: string, pairingId: string) =>
      remove(pairingPath(gatewayId, pairingId)),

    async listSigners(): Promise<Signer[]> {
      const answer = await call("GET", "/v1/signers");
      return recordsIn(answer, "signers").map(({ status }) => ({ status: String(status) }));
    },

    async sendEvents(batch: AnalyticsBatch, signal: AbortSignal) {
      await call("POST", "/v1/events", { body: batch, signal });
    },

    async getFlags(signal: AbortSignal): Promise<Record<string, unknown>> {
      const { flags } = await call("GET", "/v1/flags", { signal });
      return isRecord(flags) ? flags : {};
    },

    async getAnalyticsEnabled(signal: AbortSignal) {
      return (await call("GET", "/v1/analytics", { signal })).enabled === true;
    },

    async getAnalyticsPreference(signal: AbortSignal): Promise<AnalyticsPreference> {
      const { enabled, available } = await call("GET", "/v1/analytics", { signal });
      return { enabled: enabled === true, available: available === true };
    },

    async setAnalyticsEnabled(enabled: boolean, signal: AbortSignal) {
      const answer = await call("PUT", "/v1/analytics", { body: { enabled }, signal });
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
    const body = withoutSecrets(await answer.text().catch(() => ""), secrets);
    throw new ControlPlaneError(request, answer.status, body);
  }
  const value: unknown = await answer.json().catch(outOfReach);
  return isRecord(value) ? onOurClock(value, answer.headers) : {};
}

/** On a computer whose clock is wrong, an approval would end at once, or long after its code. */
function onOurClock(value: Wire, headers: Headers): Wire {
  const { approvalExpiresAt } = value;
  const ahead = Date.now() - Date.parse(headers.get("date") ?? "");
  if (!isTime(approvalExpiresAt) || !(Math.abs(ahead) > CLOCKS_DIFFER_MS)) return value;
  return { ...value, approvalExpiresAt: approvalExpiresAt + ahead };
}

function outOfReach(cause: unknown): never {
  throw new AccountUnreachableError({ cause });
}

const gatewayPath = (gatewayId: string) => `/v1/gateways/${pathSegment(gatewayId)}`;

const pairingPath = (gatewayId: string, pairingId: string) =>
  `${gatewayPath(gatewayId)}/pairings/${pathSegment(pairingId)}`;

function pendingApproval(answer: Wire): PendingApproval {
  const { approvalId, approvalExpiresAt, fingerprint } = answer;
  if (
    !isNonemptyString(approvalId) ||
    !isTime(approvalExpiresAt) ||
    typeof fingerprint !== "string" ||
    !/^[0-9a-f]{16}$/.test(fingerprint)
  ) {
    throw new Error("control plane: createGateway returned an incomplete pending approval");
  }
  return { status: "pending", approvalId, approvalExpiresAt, fingerprint };
}

function registration(answer: Wire): GatewayRegistration {
  const { gatewayId, dialToken, subdomain, displayName } = answer;
  if (
    typeof gatewayId !== "string" ||
    typeof dialToken !== "string" ||
    typeof subdomain !== "string"
  ) {
    throw new Error("control plane: createGateway returned an incomplete response");
  }
  return {
    status: "registered",
    gatewayId,
    dialToken,
    subdomain,
    displayName: textOrNull(displayName),
  };
}

function pairingMint(answer: Wire): PairingMint {
  const { status, pairingId, approvalId, approvalExpiresAt, credential } = answer;
  if (status === "pending") {
    if (
      !isNonemptyString(pairingId) ||
      !isNonemptyString(approvalId) ||
      !isTime(approvalExpiresAt)
    ) {
      throw new Error("control plane: createPairing returned an incomplete pending approval");
    }
    return { kind: "pending", pairingId, approvalId, approvalExpiresAt };
  }
  if (!isNonemptyString(credential))
    throw new Error("control plane: createPairing returned no credential");
  if (!isNonemptyString(pairingId))
    throw new Error("control plane: createPairing returned no pairing id");
  return { kind: "ready", credential, pairingId };
}

function accountGateway(gateway: Wire, devices: PairedDevice[]): AccountGateway {
  return {
    gatewayId: String(gateway.gatewayId),
    subdomain: textOrNull(gateway.subdomain) ?? "",
    displayName: textOrNull(gateway.displayName),
    hqVersion: textOrNull(gateway.hqVersion),
    status: textOrNull(gateway.status) ?? "active",
    createdAt: isTime(gateway.createdAt) ? gateway.createdAt : 0,
    devices,
  };
}

function pairedDevice({ id, deviceLabel, clientKind, status, createdAt, deviceId }: Wire) {
  return {
    id: String(id),
    label: textOrNull(deviceLabel) ?? "",
    ...(typeof clientKind === "string" && { clientKind }),
    ...(typeof status === "string" && { status }),
    ...(isTime(createdAt) && { createdAt: new Date(createdAt).toISOString() }),
    ...(typeof deviceId === "string" && { deviceId }),
  };
}

const isTime = (value: unknown): value is number => Number.isFinite(value);

const textOrNull = (value: unknown): string | null => (typeof value === "string" ? value : null);

/** An answer without its list must not pass for an account without HQs, phones or devices. */
function recordsIn(answer: Wire, name: string): Wire[] {
  const list = answer[name];
  if (!Array.isArray(list) || !list.every(isRecord)) {
    throw new Error(`control plane: the answer has no list of ${name}`);
  }
  return list;
}
