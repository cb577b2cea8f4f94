import { useEffect } from "react";
import { create } from "zustand";
import { isRecord, parseJson } from "../../shared/records.ts";
import type { Drafts } from "../../shared/settings.ts";
import { api } from "../lib/api.ts";
import { onHqSwitch } from "../lib/hq-store.ts";
import { useLayOver } from "../lib/lay-over.ts";
import { reuse } from "../lib/reuse.ts";
import { readLargeDrafts, writeLargeDrafts } from "./large-drafts.ts";

/** What a text belongs to; it goes with it. */
export type DraftOwner = `conversation:${string}` | `agent:${string}` | "hq";

export interface Draft<Value> {
  /** What is saved, until the user has changed it. */
  readonly value: Value;
  readonly isEdited: boolean;
  /** What stood there when the user began to change it. */
  readonly before: Value;
  readonly write: (value: Value) => void;
  /**
   * What to save where others may have written since: `value`, or what is given in its place, laid
   * over what the HQ holds by now, if anything. Fails once where that replaces another's change.
   */
  readonly over: (held: Value | undefined, value?: Value) => Value;
  /** Once it is saved or discarded. False when something newer was written since, which stays. */
  readonly letGo: () => boolean;
}

/** Of all HQs: a late answer still finds the text that it is about. */
const useDrafts = create<Drafts>()(() => ({}));
/** The active one, as the main process names it. */
let hq: string | undefined;
let isRead = false;

/**
 * What is typed into a field, until it is saved or discarded: it outlives the field, a change of HQ
 * and the application itself. While it is there, nothing that is saved elsewhere touches it. How a
 * list was left is kept in the same way. Not for secrets: drafts lie on the disk as they are.
 */
export function useDraft<Value>(owner: DraftOwner, field: string, saved: Value): Draft<Value> {
  const key = draftKey(owner, field);
  const stored = useDrafts((drafts) => drafts[key]);
  const value = reuse(saved, withDraft(saved, stored));
  const isEdited = value !== saved;
  // What is changed counts from what the user saw, also if that was yesterday.
  const before = withDraft(
    saved,
    useDrafts((drafts) => drafts[beforeKey(key)]),
  );
  const layOver = useLayOver();
  useEffect(() => {
    if (stored !== undefined && !isEdited) keepDraft(key, undefined);
  }, [key, stored, isEdited]);
  return {
    value,
    isEdited,
    before,
    write(value) {
      const changes = changesOf(saved, value);
      keepDraft(key, changes, partOf(before, changes));
    },
    over: (held, ours = value) => layOver(before, ours, held ?? ours),
    letGo() {
      const now = useDrafts.getState()[key];
      if (now !== undefined && now !== stored) {
        // The rest is a change of what was saved, not of what stood there before.
        keep({ [beforeKey(key)]: partOf(value, now) });
        return false;
      }
      keepDraft(key, undefined);
      return true;
    },
  };
}

export const useHasDraft = (owner: DraftOwner, field: string): boolean =>
  useDrafts((drafts) => draftKey(owner, field) in drafts);

/** For texts that live in a store of their own. The key keeps to the HQ that is active now. */
export const draftKey = (owner: DraftOwner, field: string): string =>
  JSON.stringify([hq, owner, field]);

const OF_NO_HQ = "[null,";

/** How the field of a text's pictures ends. They lie elsewhere, so that no word writes them again. */
export const PICTURES = "pictures";

const isLarge = (key: string): boolean => key.endsWith(`${PICTURES}"]`);

export const readDraft = <Value>(key: string, saved: Value): Value =>
  withDraft(saved, useDrafts.getState()[key]);

/** `undefined` lets it go, with `before`: what stood there when the user began to change it. */
export function keepDraft(key: string, draft: unknown, before?: unknown): void {
  if (useDrafts.getState()[key] === draft) return;
  keep({ [beforeKey(key)]: before, [key]: draft });
}

const beforeKey = (key: string): string => `${key} before`;

/** On its way at once: the page may end at any time. The main process is what lets the disk rest. */
function keep(entries: Drafts): void {
  const drafts = Object.entries({ ...useDrafts.getState(), ...entries });
  useDrafts.setState(Object.fromEntries(drafts.filter(([, draft]) => draft !== undefined)), true);
  const stored = Object.entries(entries)
    .filter(([key]) => !key.startsWith(OF_NO_HQ))
    .map(([key, draft = null]) => [key, draft] as const);
  if (stored.length === 0) return;
  const large = stored.filter(([key]) => isLarge(key));
  const names = large.map(([key, draft]) => [key, draft && "elsewhere"]);
  api.draftsWrite({ ...Object.fromEntries(stored), ...Object.fromEntries(names) });
  writeLargeDrafts(Object.fromEntries(large)).catch((error: unknown) =>
    console.error("[drafts] pictures could not be written:", error),
  );
}

/** For owners that are gone for good. */
export function forgetDrafts(isGone: (owner: string) => boolean): void {
  for (const { key, owner } of ownDrafts()) if (isGone(owner)) keepDraft(key, undefined);
}

/** The fields in which something is typed. */
export const draftedFields = (owner: DraftOwner): string[] =>
  ownDrafts().flatMap((draft) => (draft.owner === owner ? draft.field : []));

/** What a text of this field belongs to. */
export const ownersOf = (field: string): string[] =>
  ownDrafts().flatMap((draft) => (draft.field === field ? draft.owner : []));

/** Those of the active HQ. */
const ownDrafts = () =>
  Object.keys(useDrafts.getState()).flatMap((key) => {
    const [ofHq, owner, field] = [parseJson(key)].flat();
    const isOwn = ofHq === (hq ?? null) && typeof owner === "string" && typeof field === "string";
    return isOwn ? { key, owner, field } : [];
  });

/** Until the next HQ is known, what is typed belongs to none. */
onHqSwitch(() => {
  hq = undefined;
  forgetDrafts(() => true);
});

/** Before the page is drawn. */
export async function openDrafts(reading = api.draftsRead()): Promise<void> {
  const kept = await reading.catch((error) => console.error("[drafts] could not be read:", error));
  if (!kept) return;
  const large = await readLargeDrafts(Object.keys(kept.drafts).filter(isLarge)).catch((error) =>
    console.error("[drafts] pictures could not be read:", error),
  );
  useDrafts.setState({ ...kept.drafts, ...large });
  isRead = true;
  hq = kept.hq;
}

/**
 * After a change of HQ only its name is read. The page holds newer drafts than the disk, which may be
 * slow.
 */
export async function openNextDrafts(): Promise<void> {
  if (!isRead) return openDrafts();
  hq = await api.draftsHq().catch(() => undefined);
}

/** Of a record only what the user has changed is kept; the rest follows what is saved. */
function changesOf(saved: unknown, value: unknown): unknown {
  if (!isRecord(saved) || !isRecord(value)) return value;
  const isChanged = ([field, now]: [string, unknown]) => reuse(saved[field], now) !== saved[field];
  return Object.fromEntries(Object.entries(value).filter(isChanged));
}

/** Of a record the fields that were changed. */
const partOf = (before: unknown, changes: unknown): unknown =>
  isRecord(before) && isRecord(changes)
    ? Object.fromEntries(Object.keys(changes).map((field) => [field, before[field]]))
    : before;

function withDraft<Value>(saved: Value, draft: unknown): Value {
  if (draft === undefined) return saved;
  if (!isRecord(saved)) return isLike(saved, draft) ? draft : saved;
  const changes = isRecord(draft) ? Object.entries(draft) : [];
  const known = changes.filter(([field, value]) => isLike(saved[field], value));
  return { ...saved, ...Object.fromEntries(known) };
}

/** An older version may have kept something else under the same key. */
function isLike<Value>(saved: Value, draft: unknown): draft is Value {
  if (Array.isArray(saved)) {
    return (
      Array.isArray(draft) && (saved.length === 0 || draft.every((one) => isLike(saved[0], one)))
    );
  }
  if (!isRecord(saved)) return typeof saved === typeof draft;
  return isRecord(draft) && Object.keys(saved).every((key) => isLike(saved[key], draft[key]));
}
