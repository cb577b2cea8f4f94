import { failureSentence } from "../../hq-connection/management/told-failure.ts";
import { errorMessage } from "../../lib/error-message.ts";

/** The sentence that the user reads when the HQ didn't start. */
export function describeHqStartError(error: unknown): string {
  const message = errorMessage(error);
  const takenPort = /Port (\d+) is already in use/.exec(message)?.[1];
  if (takenPort) return `Another program uses port ${takenPort} on this Mac.`;
  const seconds = /failed to start within (\d+)s/.exec(message)?.[1];
  if (seconds) return `The HQ did not answer within ${seconds} seconds.`;
  if (/exited with code|exited by signal/.test(message)) {
    return "The HQ stopped before it was ready.";
  }
  return failureSentence(error);
}
