import { apiError } from "../../../shared/hq-error.ts";
import { orElse, orNull, readAs } from "../../../shared/reader.ts";
import { isRecord, parseJson } from "../../../shared/records.ts";
import { type GoalRefusal, goalSnapshot } from "../../../shared/work.ts";
import { GatewayHttpError } from "../../lib/failures.ts";
import { withoutSecrets } from "../../lib/without-secrets.ts";
import { answerText, fromHq } from "./hq-fetch.ts";

/** Only the HQ itself can say so, and it speaks in JSON: a relay whose HQ is away answers 404 too. */
export const isGone = (error: unknown): boolean =>
  error instanceof GatewayHttpError && error.status === 404 && isRecord(parseJson(error.body));

/** `secrets` are what the request brought: the HQ may repeat them. */
export async function gatewayHttpError(
  answer: Response,
  label: string,
  secrets: readonly string[] = [],
): Promise<GatewayHttpError> {
  const text = await answerText(answer).catch(() => "");
  const body = withoutSecrets(text, secrets);
  const typed = answer.headers.get("content-type")?.includes("application/json");
  const record = typed ? readAs("HQ refusal", parseJson(body), apiError) : undefined;
  return new GatewayHttpError(answer.status, label, body, record);
}

/** Null where the HQ itself hasn't refused a goal's command. */
export function goalRefusal({ body }: GatewayHttpError): GoalRefusal | null {
  const value = parseJson(body);
  if (!isRecord(value) || typeof value.code !== "string" || typeof value.error !== "string") {
    return null;
  }
  const details = isRecord(value.details) ? value.details : {};
  return {
    reason: typeof details.reason === "string" ? details.reason : value.code,
    message: value.error,
    retryable: value.retryable === true,
    snapshot: fromHq(details.snapshot, "goalCommand", orElse(orNull(goalSnapshot), null)),
  };
}
