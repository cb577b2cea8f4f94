import { HQ_CREATION_FAILURE } from "./hq-creation-failure.ts";
import type { MobileApiError } from "./hq-error.ts";

/** Why an HQ can't be used, whatever was asked of it. */
const OF_AN_ABSENCE = [
  /** Nothing reached it, so nothing can have changed there. */
  "hqUnreachable",
  /** It runs, and doesn't answer or take its key. */
  "hqHangs",
  "hqDataUnreadable",
  "hqFolderGone",
] as const;

const KINDS = [
  ...OF_AN_ABSENCE,
  /** An HQ may have done what was asked. */
  "hqAnswerLost",
  /** The chat was closed, or reached anew, before its HQ had acknowledged a command. */
  "superseded",
  /** The HQ holds something of that name. */
  "nameTaken",
  "fromPlugin",
  "urlNotAllowed",
  "hqUnidentified",
  "hqKeyRefused",
  "notEnrolled",
  "firstPhonePaused",
] as const;

export type AbsenceKind = (typeof OF_AN_ABSENCE)[number];
export type CreationFailureKind = keyof typeof HQ_CREATION_FAILURE;

/** Why something failed, where a page does more about it than say so. */
export type FailureKind = (typeof KINDS)[number] | CreationFailureKind;

export const isFailureKind = (value: unknown): value is FailureKind =>
  KINDS.some((kind) => kind === value) ||
  (typeof value === "string" && Object.hasOwn(HQ_CREATION_FAILURE, value));

export const isAbsence = (kind: FailureKind | undefined): kind is AbsenceKind =>
  OF_AN_ABSENCE.some((one) => one === kind);

/** What a page is told of a failed request. */
export interface ToldFailure {
  readonly message: string;
  readonly kind?: FailureKind | undefined;
  /** The HQ's own record. */
  readonly apiError?: MobileApiError | undefined;
}

/** How every request is answered: own fields of an error don't cross the bridge, those of a record do. */
export type Outcome<Value> = { readonly value: Value } | { readonly failure: ToldFailure };
