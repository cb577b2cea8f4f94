import { isCount, isNonemptyString, isRecord, isUuid } from "./records.ts";
import { visibleText } from "./visible-text.ts";

/**
 * Readers give what comes from outside its type. They are strict about what would crash or mislead,
 * and let pass what a newer or older sender adds or leaves out. Types come from them, so each record is
 * described once.
 */

const ODD = Symbol("odd");

/** Answers the value as it is to be used: the very same object unless something in it was odd. */
export type Reader<T> = (value: unknown, place: Place) => T | typeof ODD;

/** Where a reader stands. */
class Place {
  readonly #keys: string[];

  constructor(...keys: string[]) {
    this.#keys = keys;
  }

  /** The log names the place, never what it holds, and once: much is read every few seconds. */
  odd(): typeof ODD {
    const place = this.#keys.join(".");
    if (this !== NOWHERE && !logged.has(place)) {
      logged.add(place);
      console.warn(`[read] unexpected value: ${place}`);
    }
    return ODD;
  }

  under<T>(key: string, reader: Reader<T>, value: unknown): T | typeof ODD {
    this.#keys.push(key);
    const result = reader(value, this);
    this.#keys.pop();
    return result;
  }
}

const logged = new Set<string>();
const NOWHERE = new Place();

/** Undefined when nothing can be made of the value, which goes by `name` in the log. */
export function readAs<T>(name: string, value: unknown, reader: Reader<T>): T | undefined {
  const result = reader(value, new Place(name));
  return result === ODD ? undefined : result;
}

export const reads =
  <T>(isRight: (value: unknown) => value is T): Reader<T> =>
  (value, place) =>
    isRight(value) ? value : place.odd();

export const text = reads((value) => typeof value === "string");
/** For a status and the like: pages show a word that they don't know. */
export const word = <Words extends string>() => text as Reader<unknown> as Reader<Words>;
/** For words that decide how something is shown: one that isn't known is odd. */
export const oneOf = <const One extends string | number | boolean>(those: readonly One[]) =>
  reads((value): value is One => those.some((one) => one === value));
/** For words that are only shown, where the user may agree to what they say. */
export const shownText: Reader<string> = (value, place) =>
  typeof value === "string" ? visibleText(value) : place.odd();
export const number = reads((value) => typeof value === "number");
export const flag = reads((value) => typeof value === "boolean");
export const anyRecord = reads(isRecord);
export const filledText = reads(isNonemptyString);
export const uuid = reads(isUuid);
export const count = reads(isCount);
export const anything: Reader<unknown> = (value) => value;

export const such =
  <T>(reader: Reader<T>, isRight: (value: T) => boolean): Reader<T> =>
  (value, place) => {
    const result = reader(value, place);
    return result === ODD || isRight(result) ? result : place.odd();
  };

export const orNull =
  <T>(reader: Reader<T>): Reader<T | null> =>
  (value, place) =>
    value === null ? null : reader(value, place);

/** What the rest can do without: a missing or odd value gives way to `fallback`. */
export const orElse =
  <T>(reader: Reader<T>, fallback: NoInfer<T>): Reader<T> =>
  (value, place) => {
    const result = isMissing(reader, value) ? fallback : reader(value, place);
    return result === ODD ? fallback : result;
  };

export const optional = <T>(reader: Reader<T>): Reader<T | undefined> =>
  orElse<T | undefined>(reader, undefined);

export const textOrNull = orElse(orNull(text), null);

/** May be missing, but an odd value makes all of it odd: it would be lost when it is written back. */
export const ifGiven =
  <T>(reader: Reader<T>): Reader<T | undefined> =>
  (value, place) =>
    isMissing(reader, value) ? undefined : reader(value, place);

/** Some write null where others leave the key out. */
const isMissing = (reader: Reader<unknown>, value: unknown) =>
  value === undefined || (value === null && reader(value, NOWHERE) === ODD);

/**
 * Odd items are left out. A list with nothing else is odd itself: unreadable isn't empty. Where `key`
 * tells the items apart, none comes twice: pages would go on showing it when it is no longer listed.
 */
export const list = <T>(item: Reader<T>, key?: keyof T): Reader<T[]> => {
  const readRest = restOf(item);
  return (value, place) => {
    const rest = readRest(value, place);
    if (rest === ODD || (rest.length === 0 && rest !== value)) return ODD;
    return key === undefined ? rest : onceEach(rest, key);
  };
};

function onceEach<T>(items: T[], key: keyof T): T[] {
  const first = new Map<unknown, T>();
  for (const item of items) if (!first.has(item[key])) first.set(item[key], item);
  return first.size === items.length ? items : [...first.values()];
}

/** Odd items are left out, even if nothing remains. */
export const restOf =
  <T>(item: Reader<T>): Reader<T[]> =>
  (value, place) => {
    const items = eachItem(item, value, place);
    if (items === ODD || !items.includes(ODD)) return items as T[] | typeof ODD;
    return items.filter((each): each is T => each !== ODD);
  };

/** For a list that is written back: without its odd items it would undo what they said. */
export const wholeList =
  <T>(item: Reader<T>): Reader<T[]> =>
  (value, place) => {
    const items = eachItem(item, value, place);
    return items === ODD || items.includes(ODD) ? ODD : (items as T[]);
  };

function eachItem<T>(
  item: Reader<T>,
  value: unknown,
  place: Place,
): (T | typeof ODD)[] | typeof ODD {
  if (!Array.isArray(value)) return place.odd();
  const items = value.map((each) => item(each, place));
  return items.every((each, index) => each === value[index]) ? value : items;
}

/** The type that a reader gives. */
export type Read<R> = R extends Reader<infer T> ? T : never;

type Fields<T> = { readonly [Key in keyof T]-?: Reader<T[Key]> };

/** What may be undefined may be missing. */
type Missable<T> = { [Key in keyof T]: undefined extends T[Key] ? Key : never }[keyof T];

type RecordOf<T> = { [Key in Exclude<keyof T, Missable<T>>]: T[Key] } & {
  [Key in Missable<T>]?: T[Key];
} extends infer Both
  ? { readonly [Key in keyof Both]: Fixed<Both[Key]> }
  : never;
type Fixed<T> = T extends (infer Item)[] ? readonly Item[] : T;

/** Keys beyond those that are named pass as they are. */
export function record<T extends object>(fields: Fields<T>): Reader<RecordOf<T>> {
  const readers = Object.entries<Reader<unknown>>(fields);
  return (value, place) => {
    if (!isRecord(value)) return place.odd();
    let result = value;
    for (const [key, reader] of readers) {
      const given = value[key];
      const field = place.under(key, reader, given);
      if (field === ODD) return ODD;
      if (field !== given) result = { ...result, [key]: field };
    }
    return result as RecordOf<T>;
  };
}

/** A key that isn't named makes the record odd. */
export function exactly<T extends object>(fields: Fields<T>): Reader<RecordOf<T>> {
  const read = record(fields);
  const keys = new Set(Object.keys(fields));
  return (value, place) => {
    const result = read(value, place);
    const other = result === ODD ? undefined : Object.keys(result).find((key) => !keys.has(key));
    return other === undefined ? result : place.under(other, nothing, undefined);
  };
}

const nothing: Reader<never> = (_value, place) => place.odd();

/** A record whose other keys depend on `key`. Pages show what they can of a kind that they don't know. */
export const byKind =
  <Kind extends Reader<unknown>>(
    key: string,
    kinds: Readonly<Record<string, Kind>>,
  ): Reader<Read<Kind>> =>
  (value, place) => {
    const kind = isRecord(value) ? value[key] : undefined;
    if (typeof kind !== "string") return place.odd();
    const known = Object.hasOwn(kinds, kind) ? kinds[kind] : undefined;
    return (known ? known(value, place) : value) as Read<Kind>;
  };
