import { lstatSync, readdirSync } from "node:fs";
import { homedir } from "node:os";
import { join } from "node:path";

/**
 * What a start with `sudo` writes belongs to root, and every later one breaks on it. Answers what to
 * do then, or instead of it.
 *
 * @param {string} root The checkout.
 * @param {{ uid?: number | undefined, home?: string, env?: NodeJS.ProcessEnv }} user
 * @returns {string | null}
 */
export function ownerTrouble(
  root,
  { uid = process.getuid?.(), home = homedir(), env = process.env } = {},
) {
  if (uid === undefined) return null;
  if (uid === 0) {
    // A checkout of root's own, or in a container, has no other user.
    const isBorrowed = Boolean(env.SUDO_UID) && Number(env.SUDO_UID) === ownerOf(root);
    return isBorrowed ? "Leave out `sudo`: what it writes could only be changed with it." : null;
  }
  const config = env.XDG_CONFIG_HOME || join(home, ".config");
  const built = ["node_modules", "apps/desktop/out", "apps/hq/dist"].map((name) =>
    join(root, name),
  );
  const kept = [
    join(config, "orvanta"),
    join(home, "Library/Application Support/orvanta"),
    join(home, ".orvanta"),
    join(home, ".orvanta-cloud"),
  ];
  const taken = [
    ...built.filter((place) => holdsFileOfRoot(place, 1)),
    ...kept.filter((place) => holdsFileOfRoot(place, 3)),
  ];
  if (taken.length === 0) return null;
  const paths = taken.map((path) => `  "${path}"`).join(" \\\n");
  return `Some files belong to root, since orvanta was started with \`sudo\`. This gives them back:\n\n  sudo chown -R ${uid} \\\n${paths}`;
}

/**
 * @param {string} path
 * @param {number} levels
 * @returns {boolean}
 */
function holdsFileOfRoot(path, levels) {
  const owner = ownerOf(path);
  if (owner === 0 || owner === undefined || levels === 0) return owner === 0;
  return namesIn(path).some((name) => holdsFileOfRoot(join(path, name), levels - 1));
}

/** @param {string} path */
const ownerOf = (path) => lstatSync(path, { throwIfNoEntry: false })?.uid;

/** @param {string} path */
function namesIn(path) {
  try {
    return readdirSync(path);
  } catch {
    return []; // No folder, or one that nobody else may read.
  }
}
