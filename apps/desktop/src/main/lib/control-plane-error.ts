import { isRecord, parseJson } from "../../shared/records.ts";

/** An answer of the control plane that isn't a success. */
export class ControlPlaneError extends Error {
  override readonly name = "ControlPlaneError";
  readonly status: number;
  /** What the control plane itself calls the refusal, such as "approval_denied". */
  readonly reason: string | null;

  constructor(request: string, status: number, body: string) {
    super(`control plane ${request} failed: HTTP ${status} ${body}`.trimEnd());
    this.status = status;
    this.reason = reasonIn(body);
  }
}

/** There was no answer, or none of the account's. */
export class AccountUnreachableError extends Error {
  override readonly name = "AccountUnreachableError";
  constructor(options?: ErrorOptions) {
    super("We could not reach orvanta. Check your connection, then try again.", options);
  }
}

function reasonIn(body: string): string | null {
  const answer = parseJson(body);
  return isRecord(answer) && typeof answer.error === "string" ? answer.error : null;
}
