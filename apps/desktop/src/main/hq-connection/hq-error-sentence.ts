import type { GatewayHttpError } from "./management-errors.ts";

const OFFLINE = "HQ is not reachable. Check that HQ runs, then try again.";

/** The one sentence that a page shows for a failed call to the HQ. */
export function hqErrorSentence(error: unknown): string {
  if (isGatewayHttpError(error)) {
    const own = error.apiError?.error.trim();
    if (own) return own;
    return error.status >= 500
      ? "HQ could not do this now. Try again."
      : `HQ refused the request (${error.status}).`;
  }
  if (error instanceof TypeError && /fetch failed|ECONNREFUSED|network/i.test(error.message)) {
    return OFFLINE;
  }
  return error instanceof Error && error.message ? error.message : OFFLINE;
}

/** Tells by name, so that an error that crossed a copy of the class still counts. */
export const isGatewayHttpError = (error: unknown): error is GatewayHttpError =>
  error instanceof Error &&
  error.name === "GatewayHttpError" &&
  "status" in error &&
  typeof error.status === "number";
