import { ChatTransportError, retryAfterMs } from "../../../shared/chat-errors.ts";
import { MOBILE_CONTRACT_VERSION } from "../../../shared/chat-frames.ts";
import type { ConnectionIssue } from "../../../shared/conversations.ts";
import type { HqIdentity } from "../../../shared/hq.ts";
import { HQ_AWAY } from "../../../shared/hq-away.ts";
import { parseJson } from "../../../shared/records.ts";
import { errorMessage } from "../../lib/error-message.ts";
import { GatewayHttpError, isTransportFailure } from "../../lib/failures.ts";
import {
  type GatewayManagementClient,
  PATIENTLY,
} from "../management/gateway-management-client.ts";
import {
  HQ_AUTHORIZATION_FAILED_MESSAGE,
  HQ_RATE_LIMIT_MESSAGE,
  HQ_UPDATE_REQUIRED_MESSAGE,
  keychainSentence,
} from "../management/told-failure.ts";
import { RemoteHqIncompleteError } from "./endpoint.ts";

const REMOTE_GATEWAY_TEST_FAILURE =
  "Could not reach that HQ. Check the URL and tokens, then try again.";

export interface VerifiedHq {
  readonly identity: HqIdentity;
  /** Tells this process of the HQ from the one before and after it. */
  readonly startedAt: string;
  readonly apiVersion: number;
  readonly capabilities: readonly string[];
}

/** Whether an HQ speaks the chat contract, and who it is. */
export async function verifyConversationGateway(
  client: Pick<GatewayManagementClient, "health" | "getIdentity">,
): Promise<VerifiedHq> {
  const health = await client.health(PATIENTLY);
  if (health.contractVersion !== MOBILE_CONTRACT_VERSION) {
    throw new ChatTransportError("update_required", HQ_UPDATE_REQUIRED_MESSAGE, {
      code: "capability_required",
      retryable: false,
    });
  }
  return {
    identity: await client.getIdentity(PATIENTLY),
    startedAt: health.startedAt,
    apiVersion: health.apiVersion ?? 0,
    capabilities: health.capabilities ?? [],
  };
}

export type HqFailure = Omit<ConnectionIssue, "conversation">;

/** What kept the application from using an HQ, as the pages show it. */
export function classifyConversationGatewayFailure(error: unknown): HqFailure {
  if (error instanceof ChatTransportError && error.kind === "update_required") {
    return { kind: "update_required", message: error.message, retryable: false };
  }
  if (error instanceof GatewayHttpError) return classifyAnswer(error);
  if (error instanceof RemoteHqIncompleteError) return UNAUTHORIZED;
  const ofKeychain = keychainSentence(error);
  if (ofKeychain) return { ...OFFLINE, message: ofKeychain };
  return isTransportFailure(error) ? OFFLINE : updateApplication(errorMessage(error));
}

function classifyAnswer(error: GatewayHttpError): HqFailure {
  const { status, apiError } = error;
  const code = apiError?.code;
  if (status === 401 || code === "unauthorized") {
    return UNAUTHORIZED;
  }
  if (status === 429 || code === "rate_limited") {
    return {
      kind: "rate_limited",
      message: apiError?.error ?? HQ_RATE_LIMIT_MESSAGE,
      retryable: apiError?.retryable ?? true,
      retryAfterMs: retryAfterMs(apiError?.details),
    };
  }
  if (needsNewerClient(error)) {
    return updateApplication(
      apiError?.error ?? "the HQ requires a newer client",
      apiError?.retryable,
    );
  }
  // The page of a relay or of a network's sign-in says nothing about the HQ.
  if (!apiError && parseJson(error.body) === undefined) return OFFLINE;
  if (status === 404) {
    return { kind: "update_required", message: HQ_UPDATE_REQUIRED_MESSAGE, retryable: false };
  }
  return status >= 500 || code === "gateway_offline" ? OFFLINE : updateApplication(error.message);
}

const needsNewerClient = ({ status, apiError }: GatewayHttpError) =>
  status === 426 || apiError?.code === "capability_required";

const UNAUTHORIZED: HqFailure = {
  kind: "repair_required",
  message: HQ_AUTHORIZATION_FAILED_MESSAGE,
  retryable: false,
};

const OFFLINE: HqFailure = {
  kind: "gateway_offline",
  message: HQ_AWAY,
  retryable: true,
};

const updateApplication = (reason: string, retryable = false): HqFailure => ({
  kind: "update_required",
  message: `Update orvanta: ${reason}`,
  retryable,
});

/** Why a remote HQ can't be used. The usual sentence blames the address and tokens that were typed. */
export function remoteGatewayCheckFailureMessage(
  error: unknown,
  unreachable = REMOTE_GATEWAY_TEST_FAILURE,
): string {
  if (error instanceof ChatTransportError && error.kind === "update_required") {
    return HQ_UPDATE_REQUIRED_MESSAGE;
  }
  return error instanceof GatewayHttpError && needsNewerClient(error)
    ? classifyConversationGatewayFailure(error).message
    : unreachable;
}
