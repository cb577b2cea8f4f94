import { failureSentence } from "../../hq-connection/management/told-failure.ts";
import { traceOfTrouble, troubleIn } from "./troubles.ts";

/** The sentence that the user reads when the HQ didn't start. */
export const describeHqStartError = (error: unknown): string =>
  troubleIn(messages(error).join("\n"))?.sentence ?? failureSentence(error);

/** The same of an HQ that starts, and ends by itself soon after. */
export async function describeHqEnd(dir: string): Promise<string> {
  const trace = await traceOfTrouble(dir);
  return trace ? describeHqStartError(trace) : "The HQ stopped soon after each start.";
}

const messages = (error: unknown): string[] =>
  error instanceof Error ? [error.message, ...messages(error.cause)] : [];
