import { HqUnreachableError } from "../../lib/transport-failure.ts";

/**
 * Every request to an HQ. A redirect counts as a failed connection: following it would carry the
 * relay's credential to whatever host it names.
 */
export const hqFetch = (address: string, init: RequestInit): Promise<Response> =>
  fetch(address, { ...init, redirect: "error" });

/** An HQ answers in JSON. Anything else is the page of a relay or of a network's sign-in. */
export async function hqJson<T = unknown>(answer: Response): Promise<T> {
  const text = await answer.text();
  try {
    return JSON.parse(text);
  } catch {
    throw new HqUnreachableError("HQ is not reachable. Something else answered in its place.");
  }
}
