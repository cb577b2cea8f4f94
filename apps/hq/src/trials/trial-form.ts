/*
 * Checks a hand-written trial against a table of forms and gives the path of the first place that
 * doesn't fit, or undefined if there is none. The tables mirror the types of the trial file, and
 * mistake walks value and form side by side, adding a name or an index to the path at each level.
 * In an object a missing needed field is named before the fields that are there.
 */
import { isRecord } from "@orvanta/desktop/shared/records.ts";
import type { CommandFault, FrameFaults, HttpFault, ProcessFaults, Trial } from "./trial-file.ts";

/** What `typeof` says of a value, or the forms of its items or fields. */
type Form = "string" | "number" | "boolean" | "object" | "any" | readonly [Form] | Fields;
interface Fields {
  readonly [name: string]: Form;
}
/**
 * Takes away the question marks, so a field added to the type without a form here doesn't compile.
 */
type FieldsOf<Record> = { readonly [Name in keyof Record]-?: Form };

const fault = { times: "number", delayMs: "number", hold: "boolean" } as const;

const http: FieldsOf<HttpFault> = {
  ...fault,
  route: "string",
  drop: "boolean",
  loseAnswer: "boolean",
  status: "number",
  body: "any",
  contentType: "string",
  change: "object",
};

const command: FieldsOf<CommandFault> = {
  ...fault,
  type: "string",
  ignore: "boolean",
  fallSilent: "boolean",
  refuse: "object",
  close: { code: "number", reason: "string" },
};

const frames: FieldsOf<FrameFaults> = {
  skip: ["number"],
  closeAfter: { seq: "number", code: "number", reason: "string" },
};

const process: FieldsOf<ProcessFaults> = {
  startDelayMs: "number",
  exitCode: "number",
  ignoreShutdown: "boolean",
};

const trial: FieldsOf<Trial> = {
  plain: "boolean",
  speed: "number",
  clockAheadMs: "number",
  scenarios: "object",
  http: [http],
  commands: [command],
  frames,
  process,
};

const NEEDED = ["route", "type"];

/** Names the first place of a trial that makes no sense. It is typed by hand. */
export const mistakeIn = (value: unknown): string | undefined => mistake(value, trial, "");

/**
 * A name that the table doesn't have arrives without a form and is a mistake itself: { sped: 2 }
 * gives "sped". With { http: [{ rout: "GET /agents" }] } the missing field comes first, and gives
 * "http[0].route".
 */
function mistake(value: unknown, form: Form | undefined, place: string): string | undefined {
  if (form === "any") return undefined;
  if (typeof form === "string") return typeof value === form ? undefined : place;
  if (isList(form)) {
    if (!Array.isArray(value)) return place;
    return firstOf(value.map((item, index) => mistake(item, form[0], `${place}[${index}]`)));
  }
  // At the top the path is still empty, which would read like no mistake.
  if (!form || !isRecord(value)) return place || "its beginning";
  const missing = NEEDED.find((name) => name in form && !(name in value));
  if (missing) return `${place}.${missing}`;
  return firstOf(
    Object.entries(value).map(([name, field]) =>
      mistake(field, form[name], place ? `${place}.${name}` : name),
    ),
  );
}

const isList = (form: Form | undefined): form is readonly [Form] => Array.isArray(form);

const firstOf = (places: readonly (string | undefined)[]) => places.find((place) => place);
