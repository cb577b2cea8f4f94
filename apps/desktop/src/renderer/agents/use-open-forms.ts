import { useState } from "react";

export interface OpenForm {
  readonly isOpen: boolean;
  /** Its entry was deleted elsewhere: the form only keeps what was typed. */
  readonly isGone: boolean;
  readonly setOpen: (isOpen: boolean) => void;
}

/**
 * The rows of a list, some of which are open as forms. An entry that is deleted elsewhere meanwhile
 * keeps its place for as long as its form is open.
 */
export function useOpenForms<Entry>(
  entries: readonly Entry[],
  keyOf: (entry: Entry) => string,
): readonly (readonly [Entry, OpenForm])[] {
  const [open, setOpen] = useState<ReadonlyMap<string, readonly [Entry, at: number]>>(new Map());
  const listed = new Set(entries.map(keyOf));
  const rows = [...open.values()]
    .filter(([entry]) => !listed.has(keyOf(entry)))
    .reduce((rows, [entry, at]) => rows.toSpliced(at, 0, entry), entries);

  return rows.map((entry, at) => {
    const key = keyOf(entry);
    const form: OpenForm = {
      isOpen: open.has(key),
      isGone: !listed.has(key),
      setOpen: (isOpen) =>
        setOpen((before) => {
          const others = [...before].filter(([other]) => other !== key);
          return new Map(isOpen ? [...others, [key, [entry, at]]] : others);
        }),
    };
    return [entry, form];
  });
}

export const goneText = (what: "agent" | "routine" | "skill"): string =>
  `This ${what} was deleted elsewhere. Copy what you still need.`;
