import type { Drafts } from "../../shared/settings.ts";

/** Megabytes would hold up the page on the bridge, so the browser keeps them itself. */
const STORE = "drafts";

let opened: Promise<IDBDatabase> | undefined;

const answerOf = <T>(request: IDBRequest<T>): Promise<T> =>
  new Promise((resolve, reject) => {
    request.onsuccess = () => resolve(request.result);
    request.onerror = () => reject(request.error);
  });

async function open(mode: IDBTransactionMode): Promise<IDBObjectStore> {
  if (!opened) {
    const opening = indexedDB.open(STORE);
    opening.onupgradeneeded = () => opening.result.createObjectStore(STORE);
    opened = answerOf(opening);
  }
  return (await opened).transaction(STORE, mode, { durability: "strict" }).objectStore(STORE);
}

export async function readLargeDrafts(keys: readonly string[]): Promise<Drafts> {
  if (keys.length === 0) return {};
  const store = await open("readonly");
  const read = keys.map(async (key) => [key, await answerOf(store.get(key))]);
  return Object.fromEntries(await Promise.all(read));
}

/** A draft that is null goes. */
export async function writeLargeDrafts(changes: Drafts): Promise<void> {
  const drafts = Object.entries(changes);
  if (drafts.length === 0) return;
  const store = await open("readwrite");
  const written = drafts.map(([key, draft]) =>
    draft === null ? answerOf(store.delete(key)) : answerOf(store.put(draft, key)),
  );
  await Promise.all(written);
}
