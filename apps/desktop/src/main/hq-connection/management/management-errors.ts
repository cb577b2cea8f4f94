import { apiError, type MobileApiError } from "../../../shared/hq-error.ts";
import { orElse, orNull, readAs } from "../../../shared/reader.ts";
import { isRecord, parseJson } from "../../../shared/records.ts";
import { type GoalRefusal, goalSnapshot } from "../../../shared/work.ts";
import { HqRefusedError } from "../../lib/failures.ts";
import { withoutSecrets } from "../../lib/without-secrets.ts";
import { answerText, fromHq, isWebPage } from "./hq-fetch.ts";

export class GatewayHttpError extends HqRefusedError {
  override readonly name = "GatewayHttpError";
  readonly label: string;
  readonly apiError: MobileApiError | undefined;

  constructor(status: number, label: string, body: string, apiError?: MobileApiError) {
    super(`HQ ${label} failed: ${status} ${body}`, status, body);
    this.label = label;
    this.apiError = apiError;
  }
}

export const isGatewayHttpError = (error: unknown): error is GatewayHttpError =>
  error instanceof GatewayHttpError;

/** Only the HQ itself can say so: a relay whose HQ is away answers 404 too, with a web page. */
export const isGone = (error: unknown): boolean =>
  isGatewayHttpError(error) && error.status === 404 && !isWebPage(error.body);

export class GoalCommandError extends HqRefusedError {
  override readonly name = "GoalCommandError";
  readonly refusal: GoalRefusal | null;

  constructor(status: number, refusal: GoalRefusal | null, body: string) {
    super(refusal?.message ?? `HQ goal command failed: ${status} ${body}`, status, body);
    this.refusal = refusal;
  }
}

/** `secrets` are what the request brought: the HQ may repeat them. */
export async function gatewayHttpError(
  answer: Response,
  label: string,
  secrets: readonly string[] = [],
): Promise<GatewayHttpError> {
  const body = withoutSecrets(await bodyText(answer), secrets);
  const typed = answer.headers.get("content-type")?.includes("application/json");
  const record = typed ? readAs("HQ refusal", parseJson(body), apiError) : undefined;
  return new GatewayHttpError(answer.status, label, body, record);
}

export async function goalCommandError(answer: Response): Promise<GoalCommandError> {
  const body = await bodyText(answer);
  return new GoalCommandError(answer.status, goalRefusal(parseJson(body)), body);
}

function goalRefusal(value: unknown): GoalRefusal | null {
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

const bodyText = (answer: Response): Promise<string> => answerText(answer).catch(() => "");
