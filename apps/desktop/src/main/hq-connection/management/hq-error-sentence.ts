import { isFetchFailure } from "../../lib/transport-failure.ts";
import { isGatewayHttpError } from "./management-errors.ts";

const OFFLINE = "HQ is not reachable. Check that HQ runs, then try again.";

/** The one sentence that a page shows for a failed call to the HQ. */
export function hqErrorSentence(error: unknown): string {
  if (isGatewayHttpError(error)) {
    return (
      error.apiError?.error.trim() ||
      (error.status >= 500
        ? "HQ could not do this now. Try again."
        : `HQ refused the request (${error.status}).`)
    );
  }
  if (isFetchFailure(error)) return OFFLINE;
  return (error instanceof Error && error.message) || OFFLINE;
}
