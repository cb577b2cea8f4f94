import { createHash, randomBytes } from "node:crypto";
import {
  type Answer,
  type CloudRequest,
  type Handler,
  json,
  type Routes,
  refuse,
  textField,
} from "./server.ts";
import type { SessionTokens } from "./session-token.ts";
import {
  type Approval,
  type Gateway,
  newId,
  type Pairing,
  type Store,
  type User,
} from "./store.ts";
import type { Switches } from "./switches.ts";
import { usageDataRoutes } from "./usage-data.ts";

const approvalLifetimeMs = 5 * 60_000;
const relayHost = "relay.localhost";

export interface ControlPlaneDeps {
  readonly store: Store;
  readonly tokens: SessionTokens;
  readonly switches: Switches;
  readonly now: () => number;
}

/** The registry of an account's HQs, their paired devices and its trusted phones. */
export function controlPlaneRoutes({ store, tokens, switches, now }: ControlPlaneDeps): Routes {
  const { state } = store;

  const forUser =
    (work: (user: User, request: CloudRequest) => object): Handler =>
    (request): Answer => {
      const token = request.headers.authorization?.replace(/^Bearer /, "") ?? "";
      const claims = tokens.read(token);
      const userId = claims?.sts === "pending" ? undefined : claims?.sub;
      const user = state.users.find((candidate) => candidate.id === userId);
      if (!user) throw refuse(401, "unauthorized");
      return json(work(user, request));
    };

  const ownGateway = (user: User, request: CloudRequest): Gateway => {
    const { gatewayId } = request.params;
    const gateway = state.gateways.find(({ id, userId }) => id === gatewayId && userId === user.id);
    if (!gateway) throw refuse(404, "not_found");
    return gateway;
  };

  const ownPairing = (user: User, request: CloudRequest): Pairing => {
    const gateway = ownGateway(user, request);
    const pairing = state.pairings.find(
      ({ id, gatewayId }) => id === request.params.pairingId && gatewayId === gateway.id,
    );
    if (!pairing) throw refuse(404, "not_found");
    return pairing;
  };

  const hasTrustedPhone = (user: User) =>
    state.signers.some(({ userId, status }) => userId === user.id && status === "active");

  const openApproval = (fields: Omit<Approval, "id" | "expiresAt" | "decision">): Approval => {
    const expiresAt = now() + approvalLifetimeMs;
    const approval: Approval = { ...fields, id: newId("appr"), expiresAt, decision: "open" };
    state.approvals.push(approval);
    return approval;
  };

  const close = (approval: Approval) => {
    state.approvals = state.approvals.filter((kept) => kept !== approval);
  };

  /** Asks for the registration of an HQ, and is asked again until the phone has decided. */
  const register = (user: User, request: CloudRequest): object => {
    const gatewayId = requiredText(request, "gatewayId");
    const publicKey = requiredText(request, "publicKey");
    const displayName = textField(request, "displayName");

    const known = state.gateways.find(({ id }) => id === gatewayId);
    if (known && known.userId !== user.id) throw refuse(409, "gateway_exists");
    if (known?.status === "active") {
      // The dial token goes only to the holder of the same key.
      if (known.publicKey !== publicKey) throw refuse(409, "gateway_exists");
      return registration(known);
    }

    if (switches.tooManyRequests) throw refuse(429, "rate_limited");
    if (hasTrustedPhone(user)) {
      const approval =
        state.approvals.find(
          (candidate) =>
            candidate.userId === user.id &&
            candidate.subjectId === gatewayId &&
            candidate.publicKey === publicKey &&
            candidate.expiresAt > now(),
        ) ??
        openApproval({
          userId: user.id,
          label: displayName ?? "HQ",
          subjectId: gatewayId,
          publicKey,
        });
      if (approval.decision === "open") {
        return {
          status: "pending",
          approvalId: approval.id,
          approvalExpiresAt: approval.expiresAt,
          fingerprint: fingerprint(switches.fingerprintForged ? newId("key") : publicKey),
        };
      }
      close(approval);
      if (approval.decision === "declined") throw refuse(403, "approval_denied");
    } else if (
      state.gateways.some(({ userId, status }) => userId === user.id && status === "active")
    ) {
      throw refuse(403, "trusted_device_required");
    }

    const gateway: Gateway = {
      id: gatewayId,
      userId: user.id,
      publicKey,
      dialToken: randomBytes(32).toString("hex"),
      createdAt: now(),
      displayName,
      webChatToken: null,
      status: "active",
    };
    state.gateways = [...state.gateways.filter((kept) => kept !== known), gateway];
    return registration(gateway);
  };

  /** With a trusted phone the account approves each device; without one it is paired at once. */
  const pair = (user: User, request: CloudRequest): object => {
    const gateway = ownGateway(user, request);
    const deviceLabel = requiredText(request, "deviceLabel");
    const isWaiting = hasTrustedPhone(user);
    if (!isWaiting && switches.firstPhonePaused) throw refuse(403, "trusted_device_required");
    const pairing: Pairing = {
      id: newId("pair"),
      gatewayId: gateway.id,
      deviceLabel,
      createdAt: now(),
      credential: newCredential(),
      status: isWaiting ? "waiting" : "active",
    };
    state.pairings.push(pairing);
    if (!isWaiting) return { credential: pairing.credential, pairingId: pairing.id };
    const approval = openApproval({ userId: user.id, label: deviceLabel, subjectId: pairing.id });
    return {
      status: "pending",
      pairingId: pairing.id,
      approvalId: approval.id,
      approvalExpiresAt: approval.expiresAt,
    };
  };

  const claim = (user: User, request: CloudRequest): object => {
    const pairing = ownPairing(user, request);
    const approval = state.approvals.find(({ subjectId }) => subjectId === pairing.id);
    if (approval?.decision === "open" && approval.expiresAt > now()) throw refuse(409, "pending");
    if (approval) close(approval);
    if (approval?.decision === "declined") {
      state.pairings = state.pairings.filter((kept) => kept !== pairing);
      throw refuse(404, "not_found");
    }
    if (approval?.decision !== "approved" || pairing.status === "revoked")
      throw refuse(410, "gone");
    pairing.status = "active";
    return { credential: pairing.credential };
  };

  return {
    "GET /health": () => json({ status: "healthy", capabilities: ["pairing-id-v1"] }),

    "POST /v1/gateways": forUser(register),
    "GET /v1/gateways": forUser((user) => ({
      gateways: state.gateways
        .filter(({ userId }) => userId === user.id)
        .map(({ id, displayName, status, createdAt }) => ({
          gatewayId: id,
          subdomain: subdomain(id),
          displayName,
          status,
          createdAt,
        })),
    })),
    "PATCH /v1/gateways/:gatewayId": forUser((user, request) => {
      ownGateway(user, request).displayName = requiredText(request, "displayName");
      return {};
    }),
    "DELETE /v1/gateways/:gatewayId": forUser((user, request) => {
      ownGateway(user, request).status = "revoked";
      return {};
    }),
    "PUT /v1/gateways/:gatewayId/web-chat-token": forUser((user, request) => {
      ownGateway(user, request).webChatToken = requiredText(request, "chatToken");
      return {};
    }),

    "GET /v1/gateways/:gatewayId/pairings": forUser((user, request) => {
      const gateway = ownGateway(user, request);
      return {
        pairings: state.pairings
          .filter(({ gatewayId, status }) => gatewayId === gateway.id && status !== "waiting")
          .map(({ credential: _secret, ...pairing }) => ({ ...pairing, clientKind: "mobile" })),
      };
    }),
    "POST /v1/gateways/:gatewayId/pairings/pairing-id-v1": forUser(pair),
    "POST /v1/gateways/:gatewayId/pairings/:pairingId/credential": forUser(claim),
    "DELETE /v1/gateways/:gatewayId/pairings/:pairingId": forUser((user, request) => {
      ownPairing(user, request).status = "revoked";
      return {};
    }),

    "GET /v1/signers": forUser((user) => ({
      signers: state.signers.filter(({ userId }) => userId === user.id),
    })),

    ...usageDataRoutes({ store, switches, forUser }),
  };
}

function registration(gateway: Gateway) {
  return {
    gatewayId: gateway.id,
    dialToken: gateway.dialToken,
    subdomain: subdomain(gateway.id),
    displayName: gateway.displayName,
  };
}

function subdomain(gatewayId: string): string {
  return `${gatewayId}.${relayHost}`;
}

function fingerprint(publicKey: string): string {
  return createHash("sha256").update(publicKey).digest("hex").slice(0, 16);
}

function newCredential(): string {
  return randomBytes(32).toString("hex");
}

function requiredText(request: CloudRequest, name: string): string {
  const value = textField(request, name);
  if (value === null) throw refuse(400, "invalid_request");
  return value;
}
