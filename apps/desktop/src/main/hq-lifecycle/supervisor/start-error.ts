import { failureSentence } from "../../hq-connection/management/told-failure.ts";
import { troubleIn } from "./troubles.ts";

/** The sentence that the user reads when the HQ didn't start. */
export const describeHqStartError = (error: unknown): string =>
  troubleIn(messages(error).join("\n"))?.sentence ?? failureSentence(error);

const messages = (error: unknown): string[] =>
  error instanceof Error ? [error.message, ...messages(error.cause)] : [];
