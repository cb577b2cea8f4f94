import { isAbsence } from "../../../shared/failure-kinds.ts";
import { KnownFailure } from "../../../shared/known-failure.ts";
import { failureKind, failureSentence } from "../../hq-connection/management/told-failure.ts";
import { withCauses } from "../../lib/error-message.ts";
import { HqUnreachableError } from "../../lib/failures.ts";
import { lastTrouble, troubleIn } from "./troubles.ts";

/** Why the HQ didn't start, as the user reads it. */
export function describeHqStartError(error: unknown): HqUnreachableError {
  if (error instanceof HqUnreachableError) return error;
  const chain = withCauses(error);
  const known = chain.find((one) => one instanceof KnownFailure);
  const trouble = known ? undefined : troubleIn(chain.map(({ message }) => message).join("\n"));
  const sentence = known?.message ?? trouble?.sentence ?? failureSentence(error);
  const kind = trouble?.kind ?? chain.map(failureKind).find(isAbsence);
  return new HqUnreachableError(sentence, { cause: error }, kind);
}

/** The same of an HQ that starts, and ends by itself soon after. */
export const describeHqEnd = async (dir: string): Promise<string> =>
  (await lastTrouble(dir))?.sentence ?? "The HQ keeps stopping soon after it starts.";
