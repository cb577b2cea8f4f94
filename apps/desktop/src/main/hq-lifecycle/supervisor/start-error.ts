import { failureSentence } from "../../hq-connection/management/told-failure.ts";
import { withCauses } from "../../lib/error-message.ts";
import { traceOfTrouble, troubleIn } from "./troubles.ts";

/** The sentence that the user reads when the HQ didn't start. */
export function describeHqStartError(error: unknown): string {
  const messages = withCauses(error).map(({ message }) => message);
  return troubleIn(messages.join("\n"))?.sentence ?? failureSentence(error);
}

/** The same of an HQ that starts, and ends by itself soon after. */
export async function describeHqEnd(dir: string): Promise<string> {
  const trace = await traceOfTrouble(dir);
  return trace ? describeHqStartError(trace) : "The HQ keeps stopping soon after it starts.";
}
