import { isRecord } from "../records.ts";

/** Tests for the values of a chat frame, and the ways to combine them. */

export type Check = (value: unknown) => boolean;

type Fields = Readonly<Record<string, Check>>;

/** A record with all required keys and none beyond the optional ones. */
export function exactly(required: Fields, optional: Fields = {}): Check {
  const checks = new Map(Object.entries({ ...required, ...optional }));
  const requiredKeys = Object.keys(required);
  return (value) =>
    isRecord(value) &&
    requiredKeys.every((key) => Object.hasOwn(value, key)) &&
    Object.entries(value).every(([key, field]) => checks.get(key)?.(field) ?? false);
}

/** A record whose named fields are right, whatever else it holds. */
export function having(required: Fields, optional: Fields = {}): Check {
  return (value) =>
    isRecord(value) &&
    Object.entries(required).every(([key, check]) => check(value[key])) &&
    Object.entries(optional).every(([key, check]) => value[key] === undefined || check(value[key]));
}

export const allOf =
  (...checks: readonly Check[]): Check =>
  (value) =>
    checks.every((check) => check(value));

export const oneOf =
  (allowed: readonly unknown[]): Check =>
  (value) =>
    allowed.includes(value);

export const isNullOr =
  (check: Check): Check =>
  (value) =>
    value === null || check(value);

export const listOf =
  (check: Check, atMost: number): Check =>
  (value) =>
    Array.isArray(value) && value.length <= atMost && value.every(check);

export const isText: Check = (value) => typeof value === "string";
export const isFlag: Check = (value) => typeof value === "boolean";

/** Characters are code points, so that an emoji counts once. */
export const textUpTo =
  (limit: number): Check =>
  (value) =>
    typeof value === "string" &&
    (value.length <= limit || (value.length <= 2 * limit && [...value].length <= limit));

export const numberBetween =
  (least: number, most: number): Check =>
  (value) =>
    typeof value === "number" && value >= least && value <= most;

export const wholeNumber: Check = (value) => Number.isInteger(value) && Number(value) >= 0;

export const isNonnegativeSafeInteger = (value: unknown): value is number =>
  Number.isSafeInteger(value) && Number(value) >= 0;

const RFC_3339 = /^\d{4}-\d\d-\d\dT\d\d:\d\d:\d\d(\.\d+)?(Z|[+-]\d\d:\d\d)$/i;

export const isRfc3339: Check = (value) =>
  typeof value === "string" &&
  RFC_3339.test(value) &&
  !Number.isNaN(Date.parse(value.toUpperCase()));

const MOBILE_LEGACY_RUN_ID_MAX_UTF8_BYTES = 256;

/** Runs that the HQ starts have names of its own choosing, so a run id needn't be a UUID. */
export function isMobileLegacyRunId(value: unknown): value is string {
  return (
    typeof value === "string" &&
    value.length <= MOBILE_LEGACY_RUN_ID_MAX_UTF8_BYTES &&
    /[^ \t\r\n]/.test(value) &&
    Buffer.byteLength(value) <= MOBILE_LEGACY_RUN_ID_MAX_UTF8_BYTES
  );
}
