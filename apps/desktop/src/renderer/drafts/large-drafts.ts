import type { Drafts } from "../../shared/settings.ts";

/** Megabytes would hold up the page on the bridge, so the browser keeps them itself. */
const STORE = "drafts";

const answerOf = <T>(request: IDBRequest<T>): Promise<T> =>
  new Promise((resolve, reject) => {
    request.onsuccess = () => resolve(request.result);
    request.onerror = () => reject(request.error);
  });

/** Opened each time: one that has failed or was lost would fail for the rest of the page's life. */
async function begin(mode: IDBTransactionMode): Promise<IDBTransaction> {
  const opening = indexedDB.open(STORE);
  opening.onupgradeneeded = () => opening.result.createObjectStore(STORE);
  const database = await answerOf(opening);
  const transaction = database.transaction(STORE, mode, { durability: "strict" });
  // Once the transaction is over.
  database.close();
  return transaction;
}

export async function readLargeDrafts(keys: readonly string[]): Promise<Drafts> {
  if (keys.length === 0) return {};
  const store = (await begin("readonly")).objectStore(STORE);
  const read = keys.map(async (key) => [key, await answerOf(store.get(key))]);
  return Object.fromEntries(await Promise.all(read));
}

/** A draft that is null goes. */
export async function writeLargeDrafts(changes: Drafts): Promise<void> {
  const drafts = Object.entries(changes);
  if (drafts.length === 0) return;
  const transaction = await begin("readwrite");
  const store = transaction.objectStore(STORE);
  for (const [key, draft] of drafts) {
    if (draft === null) store.delete(key);
    else store.put(draft, key);
  }
  await new Promise<void>((resolve, reject) => {
    transaction.oncomplete = () => resolve();
    transaction.onabort = () => reject(transaction.error);
  });
}
