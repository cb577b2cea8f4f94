import { HqAnswerLostError, HqUnreachableError } from "../../lib/transport-failure.ts";

/**
 * Every request to an HQ. A redirect counts as a failed connection: following it would carry the
 * relay's credential to whatever host it names.
 */
export const hqFetch = (address: string, init: RequestInit): Promise<Response> =>
  fetch(address, { ...init, redirect: "error" }).catch(outOfReach);

/** An HQ answers in JSON. Anything else is the page of a relay or of a network's sign-in. */
export async function hqJson<T = unknown>(answer: Response): Promise<T> {
  const text = await answer.text().catch(outOfReach);
  try {
    return JSON.parse(text);
  } catch {
    throw new HqUnreachableError("HQ is not reachable. Something else answered in its place.");
  }
}

/** No connection was made, or one to somebody else. */
const NEVER_HEARD =
  /ECONNREFUSED|ENOTFOUND|EAI_AGAIN|EHOSTUNREACH|ENETUNREACH|CONNECT_TIMEOUT|unexpected redirect/;

function outOfReach(failure: Error): never {
  const { code, message } = (failure.cause ?? failure) as Error & { readonly code?: string };
  if (NEVER_HEARD.test(`${code} ${message}`)) {
    const offline = "HQ is not reachable. Check that HQ runs, then try again.";
    throw new HqUnreachableError(offline, { cause: failure });
  }
  throw new HqAnswerLostError("HQ did not answer. Try again.", { cause: failure });
}
