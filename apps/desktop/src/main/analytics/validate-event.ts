import { isRecord } from "../../shared/records.ts";
import { type AnalyticsPropertySpec, CATALOG } from "./catalog.ts";
import { scrubMessage } from "./scrub/scrub-message.ts";
import { parseFrames } from "./scrub/stack-frames.ts";

const MAX_RAW_MESSAGE_LENGTH = 4096;
const ISO = /^\d{4}-\d\d-\d\dT\d\d:\d\d:\d\d(?:\.\d{1,3})?Z$/;

interface ValidEvent {
  readonly event: string;
  readonly properties: Readonly<Record<string, unknown>>;
  readonly timestamp?: string;
}

type Refusal =
  "unknown_event" | "invalid_value" | "unknown_property" | "missing_property" | "invalid_timestamp";

type Validation =
  | { readonly ok: true; readonly event: ValidEvent }
  | { readonly ok: false; readonly reason: Refusal };

/** Holds an event against the catalog. Its message comes out scrubbed, its frames sifted. */
export function validateEvent(raw: unknown): Validation {
  if (!isRecord(raw) || typeof raw.event !== "string") return refuse("unknown_event");
  const specs = ownField(CATALOG, raw.event);
  if (!specs) return refuse("unknown_event");
  const given = raw.properties ?? {};
  if (!isRecord(given)) return refuse("invalid_value");

  const properties: Record<string, unknown> = {};
  for (const [name, value] of Object.entries(given)) {
    const spec = ownField(specs, name);
    if (!spec) return refuse("unknown_property");
    properties[name] = parseValue(spec, value);
    if (properties[name] === undefined) return refuse("invalid_value");
  }
  for (const [name, { presence }] of Object.entries(specs)) {
    if (presence === "required" && !(name in properties)) return refuse("missing_property");
  }

  const { event, timestamp } = raw;
  if (timestamp === undefined) return { ok: true, event: { event, properties } };
  if (typeof timestamp !== "string" || !ISO.test(timestamp)) return refuse("invalid_timestamp");
  return { ok: true, event: { event, properties, timestamp } };
}

/** The value to keep, or nothing when it doesn't pass. */
function parseValue(spec: AnalyticsPropertySpec, value: unknown): unknown {
  const keptIf = (passes: boolean) => (passes ? value : undefined);
  switch (spec.kind) {
    case "enum":
      return keptIf(typeof value === "string" && spec.values.includes(value));
    case "int":
      return keptIf(
        Number.isInteger(value) && Number(value) >= spec.min && Number(value) <= spec.max,
      );
    case "bool":
      return keptIf(typeof value === "boolean");
    case "pattern":
      return keptIf(typeof value === "string" && spec.pattern.test(value));
    case "message":
      return typeof value === "string" && value.length <= MAX_RAW_MESSAGE_LENGTH
        ? scrubMessage(value)
        : undefined;
    case "frames":
      return Array.isArray(value) ? parseFrames(value, spec.max) : undefined;
  }
}

const refuse = (reason: Refusal): Validation => ({ ok: false, reason });

const ownField = <Value>(record: Readonly<Record<string, Value>>, name: string) =>
  Object.hasOwn(record, name) ? record[name] : undefined;
