import { useRef } from "react";
import { isRecord } from "../../shared/records.ts";
import { isEqual, sameAtStart } from "./reuse.ts";

/**
 * Lays what the user made of `before` over what somebody else made of it meanwhile. Where both
 * changed the same it fails once, with the other's words: only saving again replaces them.
 */
export function useLayOver(): <Value>(before: Value, ours: Value, theirs: Value) => Value {
  const told = useRef<readonly string[]>([]);
  return (before, ours, theirs) => {
    const replaced: string[] = [];
    const merged = layOver(before, ours, theirs, replaced);
    const isKnown = isEqual(told.current, replaced);
    told.current = isKnown ? [] : replaced;
    if (isKnown || replaced.length === 0) return merged;
    const words = replaced.filter((text) => text.trim() !== "").join("”, “");
    throw new Error(
      `This has changed since you opened it. Save again to replace ${words ? `the new text: “${words}”` : "the change."}`,
    );
  };
}

/** By field, by line of a text and by entry of a list. `replaced` gets what only `theirs` had. */
function layOver<Value>(before: Value, ours: Value, theirs: Value, replaced: string[]): Value;
function layOver(before: unknown, ours: unknown, theirs: unknown, replaced: string[]): unknown {
  if (isEqual(ours, before)) return theirs;
  if (isEqual(theirs, before) || isEqual(theirs, ours)) return ours;
  if (isRecord(before) && isRecord(ours) && isRecord(theirs)) {
    const fields = Object.keys({ ...theirs, ...ours });
    return Object.fromEntries(
      fields.map((key) => [key, layOver(before[key], ours[key], theirs[key], replaced)]),
    );
  }
  if (Array.isArray(before) && Array.isArray(ours) && Array.isArray(theirs)) {
    // Both may have added the same.
    return [...new Set(layLinesOver(before, ours, theirs, replaced))];
  }
  if (typeof before === "string" && typeof ours === "string" && typeof theirs === "string") {
    const sides = [before.split("\n"), ours.split("\n"), theirs.split("\n")] as const;
    return layLinesOver(...sides, replaced).join("\n");
  }
  replaced.push(String(theirs));
  return ours;
}

function layLinesOver(
  before: readonly unknown[],
  ours: readonly unknown[],
  theirs: readonly unknown[],
  replaced: string[],
): readonly unknown[] {
  const [own, other] = [editOf(before, ours), editOf(before, theirs)];
  const [first, last] = other.to <= own.from ? [other, own] : [own, other];
  if (first.to > last.from) {
    replaced.push(other.put.join("\n"));
    return ours;
  }
  const between = before.slice(first.to, last.from);
  const [start, end] = [before.slice(0, first.from), before.slice(last.to)];
  return [...start, ...first.put, ...between, ...last.put, ...end];
}

/** The stretch of `before` that was changed, and what took its place. */
function editOf(before: readonly unknown[], after: readonly unknown[]) {
  const from = sameAtStart(before, after);
  const rest = sameAtStart(before.slice(from).reverse(), after.slice(from).reverse());
  return { from, to: before.length - rest, put: after.slice(from, after.length - rest) };
}
