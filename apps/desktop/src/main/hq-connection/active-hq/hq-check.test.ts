import { describe, expect, it } from "vitest";
import type { MobileApiError } from "../../../shared/hq-error.ts";
import {
  GatewayHttpError,
  HqAnswerLostError,
  HqUnreachableError,
  KeychainTimeoutError,
} from "../../lib/failures.ts";
import { RemoteHqIncompleteError } from "./endpoint.ts";
import {
  classifyConversationGatewayFailure,
  remoteGatewayCheckFailureMessage,
  verifyConversationGateway,
} from "./hq-check.ts";

const UPDATE_HQ =
  "This HQ does not support this version of orvanta. Update the HQ, then try again.";

const refused = (status: number, record?: Partial<MobileApiError>) =>
  new GatewayHttpError(
    status,
    "getIdentity",
    '"no"',
    record && { code: "invalid", error: "HQ says no.", retryable: false, ...record },
  );

describe("verifyHq", () => {
  const identity = { gatewayId: "hq", publicKey: "key" };
  const hq = (contractVersion?: number) => ({
    health: async () => ({ status: "healthy", startedAt: "9:00", contractVersion }),
    getIdentity: async () => identity,
  });

  it("answers who the HQ is, and refuses another contract before asking", async () => {
    await expect(verifyConversationGateway(hq(1))).resolves.toEqual({
      identity,
      startedAt: "9:00",
      apiVersion: 0,
      capabilities: [],
    });
    for (const version of [undefined, 2]) {
      const failure = await verifyConversationGateway({
        ...hq(version),
        getIdentity: () => Promise.reject(new Error("asked for its identity")),
      }).catch((error) => error);
      expect(classifyConversationGatewayFailure(failure)).toEqual({
        kind: "update_required",
        message: UPDATE_HQ,
        retryable: false,
      });
      expect(remoteGatewayCheckFailureMessage(failure)).toBe(UPDATE_HQ);
    }
  });
});

const withoutKeys = new RemoteHqIncompleteError("Remote HQ credentials are missing");
const timeout = new HqAnswerLostError("HQ did not answer.");

it.each<[string, unknown, object]>([
  ["a wrong bearer", refused(401), { kind: "repair_required", retryable: false }],
  [
    "a network's sign-in page",
    new GatewayHttpError(403, "health", "<html>"),
    { kind: "gateway_offline" },
  ],
  ["a relay's page", new GatewayHttpError(404, "health", "<html>"), { kind: "gateway_offline" }],
  ["a rate limit", refused(429), { kind: "rate_limited", retryable: true }],
  [
    "a rate limit behind a 503",
    refused(503, { code: "rate_limited", details: { retryAfterSeconds: 3 } }),
    { kind: "rate_limited", message: "HQ says no.", retryable: false, retryAfterMs: 3000 },
  ],
  ["a wait of 0", refused(429, { details: { retryAfterMs: 0 } }), { retryAfterMs: 0 }],
  [
    "an HQ that wants a newer application",
    refused(426),
    { kind: "update_required", message: "Update orvanta: the HQ requires a newer client" },
  ],
  ["an HQ without the route", refused(404), { kind: "update_required", message: UPDATE_HQ }],
  ["a broken HQ", refused(500), { kind: "gateway_offline", retryable: true }],
  ["an HQ that says so", refused(400, { code: "gateway_offline" }), { kind: "gateway_offline" }],
  ["a remote HQ without its keys", withoutKeys, { kind: "repair_required", retryable: false }],
  [
    "a silent keychain",
    new KeychainTimeoutError("token", 15_000),
    { kind: "gateway_offline", message: "Your Mac did not answer the keychain request." },
  ],
  ["a refused connection", new HqUnreachableError(), { kind: "gateway_offline" }],
  ["a frozen HQ", timeout, { kind: "gateway_offline" }],
  [
    "another refusal",
    refused(403),
    { kind: "update_required", message: 'Update orvanta: HQ getIdentity failed: 403 "no"' },
  ],
  [
    "a mistake of our own",
    new TypeError("x is not a function"),
    { kind: "update_required", message: "Update orvanta: x is not a function" },
  ],
])("classifies %s", (_case, error, failure) => {
  expect(classifyConversationGatewayFailure(error)).toMatchObject(failure);
});

it("tells what to check about an HQ that the user entered", () => {
  const failure = "Could not reach that HQ. Check the URL and tokens, then try again.";
  for (const error of [refused(401), refused(404), timeout]) {
    expect(remoteGatewayCheckFailureMessage(error)).toBe(failure);
  }
  expect(remoteGatewayCheckFailureMessage(refused(426, {}))).toBe("Update orvanta: HQ says no.");
});
