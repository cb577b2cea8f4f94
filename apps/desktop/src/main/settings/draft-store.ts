import { appendFileSync } from "node:fs";
import { readFile } from "node:fs/promises";
import { join } from "node:path";
import { oneByOne } from "../../shared/one-by-one.ts";
import { isRecord, parseJson } from "../../shared/records.ts";
import type { Drafts } from "../../shared/settings.ts";
import { removeTemporaryFiles, replaceFile } from "../lib/atomic-file.ts";
import { unlessMissing } from "../lib/files.ts";

/** No disk has to keep up with a typist, and nobody misses what a power cut takes of this time. */
const SAVE_AFTER_MS = 2000;
/** A disk that was full may have space again, and nobody types on. */
const SAVE_AGAIN_MS = 10_000;

/** Keeps what was typed in the pages: the browser's own storage reaches the disk a minute late. */
export function createDraftStore(dataDir: string) {
  const path = join(dataDir, "drafts.json");
  const inTurn = oneByOne();
  let unsaved: Drafts = {};
  let timer: NodeJS.Timeout | undefined;
  let isRefused = false;
  // Nobody would look for what the user wrote in what a crash has left.
  void inTurn(() => removeTemporaryFiles(path));

  const isSaved = () => Object.keys(unsaved).length === 0;

  /** The first line holds all drafts, and each further one what has changed since. */
  async function read(): Promise<Drafts> {
    const text = (await unlessMissing(readFile(path, "utf8"))) ?? "";
    const lines = text.split("\n").map((line) => parseJson(line));
    return lines.filter(isRecord).reduce(withChanges, {});
  }

  /** What the system has of a file outlives the application, whatever ends that. */
  function note(changes: Drafts): void {
    try {
      appendFileSync(path, `\n${JSON.stringify(changes)}`, { mode: 0o600 });
      isRefused = false;
    } catch {
      isRefused = true;
    }
  }

  /** Never fails: what could not be written is tried again. */
  function save(): Promise<void> {
    clearTimeout(timer);
    timer = undefined;
    return inTurn(async () => {
      if (isSaved()) return;
      const stored = await read();
      const saved = unsaved;
      await replaceFile(path, JSON.stringify(withChanges(stored, saved)), { mode: 0o600 });
      const isNewer = ([key, draft]: [string, unknown]) => draft !== saved[key];
      unsaved = Object.fromEntries(Object.entries(unsaved).filter(isNewer));
      if (!isSaved()) note(unsaved);
    }).catch((error: unknown) => {
      console.error("[drafts] could not be written:", error);
      timer ??= setTimeout(save, SAVE_AGAIN_MS);
    });
  }

  return {
    read: () => inTurn(async () => withChanges(await read(), unsaved)),
    /** A draft that is null goes. */
    write(changes: Drafts): void {
      unsaved = { ...unsaved, ...changes };
      note(isRefused ? unsaved : changes);
      timer ??= setTimeout(save, SAVE_AFTER_MS);
    },
    save,
    /** Whether the disk takes nothing, so that what was typed would end with the application. */
    isStuck: () => isRefused && !isSaved(),
  };
}

const withChanges = (drafts: Drafts, changes: Drafts): Drafts =>
  Object.fromEntries(
    Object.entries({ ...drafts, ...changes }).filter(([, draft]) => draft !== null),
  );
