import { readFile } from "node:fs/promises";
import { join } from "node:path";
import { parseJson } from "../../shared/json.ts";
import { isRecord } from "../../shared/records.ts";
import type { Drafts } from "../../shared/settings.ts";
import { createTurns } from "../../shared/turns.ts";
import { removeTemporaryFiles, replaceFile } from "../lib/atomic-file.ts";
import { unlessMissing } from "../lib/file-errors.ts";

/** Keeps what was typed in the pages: the browser's own storage reaches the disk a minute late. */
export interface DraftStore {
  read(): Promise<Drafts>;
  /** A draft that is null goes. Resolves when the change is on disk. */
  write(changes: Drafts): Promise<void>;
}

export function createDraftStore(dataDir: string): DraftStore {
  const path = join(dataDir, "drafts.json");
  const inTurn = createTurns();
  // Nobody would look for what the user wrote in what a crash has left.
  void inTurn(() => removeTemporaryFiles(path));

  async function read(): Promise<Drafts> {
    const value = parseJson((await unlessMissing(readFile(path, "utf8"))) ?? "");
    return isRecord(value) ? value : {};
  }

  return {
    read: () => inTurn(read),
    write: (changes) =>
      inTurn(async () => {
        const drafts = Object.entries({ ...(await read()), ...changes });
        const kept = Object.fromEntries(drafts.filter(([, draft]) => draft !== null));
        await replaceFile(path, JSON.stringify(kept), { mode: 0o600 });
      }),
  };
}
