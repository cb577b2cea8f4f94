import { type FailureKind, isAbsence, isFailureKind } from "../../shared/failure-kinds.ts";
import { isRecord } from "../../shared/records.ts";

/** The sentence to show for a failed bridge call, or for any other failure. */
export const ipcErrorMessage = (error: unknown, fallback?: string): string =>
  error instanceof Error ? error.message : (fallback ?? String(error));

export function failureKind(error: unknown): FailureKind | undefined {
  if (!(error instanceof Error)) return undefined;
  const { kind, apiError } = error as Error & { readonly [fact in "kind" | "apiError"]?: unknown };
  if (isRecord(apiError) && apiError.code === "gateway_offline") return "hqUnreachable";
  return isFailureKind(kind) ? kind : undefined;
}

/** Why something failed, for a place that does more about it than say so. */
export interface Failure {
  readonly sentence: string;
  readonly kind?: FailureKind | undefined;
}

export const failureOf = (error: unknown): Failure => ({
  sentence: ipcErrorMessage(error),
  kind: failureKind(error),
});

/** Whether the change may have been made all the same: the HQ was asked, and no answer came. */
export const isAnswerLost = (error: unknown): boolean => failureKind(error) === "hqAnswerLost";

export const isHqAway = (error: unknown): boolean => isAbsence(failureKind(error));
