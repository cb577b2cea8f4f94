import { closeSync, constants, fstatSync, openSync, readSync, statSync } from "node:fs";

/** Ends the HQ: nothing that it wrote from now on would last. */
export type OnLost = (path: string) => never;

export const failLost: OnLost = (path) => {
  throw new Error(`${path} was replaced`);
};

const START_BYTES = 100;

export type OwnFile = ReturnType<typeof openOwnFile>;

/**
 * A file that nobody else should write. It stays open: closing it anywhere in this process would
 * free the database's lock.
 */
export function openOwnFile(path: string) {
  const file = openSync(path, constants.O_RDWR | constants.O_CREAT);
  const start = Buffer.alloc(START_BYTES);
  const content = () => {
    const length = readSync(file, start, 0, START_BYTES, 0);
    return `${fstatSync(file).size} ${start.toString("latin1", 0, length)}`;
  };
  let own = content();
  return {
    file,
    /** Whether it still has its name, and the size and first bytes that were noted last. */
    isOwn: () =>
      statSync(path, { throwIfNoEntry: false })?.ino === fstatSync(file).ino && content() === own,
    note() {
      own = content();
    },
    close: () => closeSync(file),
  };
}
