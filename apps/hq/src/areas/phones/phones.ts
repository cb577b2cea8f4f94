/*
 * Passes four routes on to the control plane through one function, ask, which adds the HQ's token
 * and returns the parsed answer. Offers and approvals aren't stored here. A missing account, a
 * failed connection and an error status each become a Failure, the last by way of refusal.
 */
import { Failure, invalid, notFound } from "../../failure.ts";
import type { Area, HqCore } from "../area.ts";

/**
 * When this time runs out the fetch is aborted, and its rejection is reported like a connection
 * that failed.
 */
const CONTROL_PLANE_TIMEOUT_MS = 10_000;

/**
 * Adds a trusted phone to the account. A phone can't reach an HQ before it belongs to the account,
 * so offers and scans meet at the control plane, and the HQ speaks there for its user.
 */
export function phonesArea({ options, relayToken }: HqCore): Area {
  async function ask(method: string, path: string, body?: object): Promise<unknown> {
    const { controlPlaneUrl } = options;
    // Both the address and the token are needed, so without either one nothing is sent.
    if (!controlPlaneUrl || !relayToken) {
      throw new Failure("unavailable", "This HQ does not belong to an account.");
    }
    // Slashes at the end of the configured address are cut off, so that exactly one stands before
    // "v1".
    const answer = await fetch(`${controlPlaneUrl.replace(/\/+$/, "")}/v1/hq${path}`, {
      method,
      headers: { authorization: `Bearer ${relayToken}`, "content-type": "application/json" },
      ...(body && { body: JSON.stringify(body) }),
      signal: AbortSignal.timeout(CONTROL_PLANE_TIMEOUT_MS),
    }).catch(() => {
      throw new Failure("network", "The HQ could not reach your account. Try again.");
    });
    // A fetch resolves for error statuses too, so they get past the catch above and have to be
    // turned away here.
    if (!answer.ok) throw refusal(answer.status);
    return answer.json();
  }

  return {
    routes: {
      "POST /phone-offers": () => ask("POST", "/phone-offers"),
      "DELETE /phone-offers/:id": ({ params: [id] }) =>
        ask("DELETE", `/phone-offers/${encodeURIComponent(id)}`),
      "GET /phone-approvals": () => ask("GET", "/phone-approvals"),
      "POST /phone-approvals/:id": ({ params: [id], body: { decision } }) => {
        // The decision is checked before anything is sent, and it is the only field of the body
        // that is passed on.
        if (decision !== "allow" && decision !== "deny") {
          throw invalid('The decision is "allow" or "deny".');
        }
        // Encoding keeps an id with a slash or a question mark within its one path segment.
        return ask("POST", `/phone-approvals/${encodeURIComponent(id)}`, { decision });
      },
    },
  };
}

/**
 * Statuses with no case of their own, such as 401 or 500, share the last message.
 */
function refusal(status: number): Failure {
  switch (status) {
    case 404:
      return notFound("This approval");
    case 409:
      return new Failure("revision_conflict", "This code was stopped.");
    case 429:
      return new Failure("rate_limited", "There were too many codes.");
    case 503:
      return new Failure("unavailable", "No phone can be added now.");
    default:
      return new Failure("network", "Your account refused this HQ.");
  }
}
