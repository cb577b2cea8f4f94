/*
 * Turns a plugin's source into a manifest and a scan verdict. A full folder path leads to the
 * "plugin.json" in it, which is checked field by field; for a git or https source the manifest is
 * made from the last part of the address. The scan looks only at the text of the source, never at
 * files.
 */
import { readFileSync } from "node:fs";
import { isAbsolute, join } from "node:path";
import { isRecord, parseJson } from "@orvanta/desktop/shared/records.ts";
import { invalid } from "../../failure.ts";

export interface Manifest {
  readonly name: string;
  readonly displayName?: string;
  readonly version?: string;
  readonly description?: string;
  /** The names of what it brings, by kind: "skills", "mcp", "providers", "hooks", "bin". */
  readonly contributes: Readonly<Record<string, readonly string[]>>;
}

/** A folder's "plugin.json" is really read. Nothing is downloaded: such a plugin is made up. */
export function readManifest(source: string): Manifest {
  if (isAbsolute(source)) return manifestIn(source);
  // The last path segment becomes the name: "git:crew/release-notes" gives "release-notes". The
  // name is matched lazily so that the optional ending stays out of it: "tools.tar.gz" gives
  // "tools".
  const name = /^(?:git:[\w.-]+|https:\/\/.+)\/([\w.-]+?)(?:\.tar\.gz)?$/.exec(source)?.[1];
  if (!name) throw invalid("A source is git:owner/repo, an https address or a full folder path.");
  return {
    name,
    version: "1.0.0",
    description: `Skills, hooks and a connector from ${source}.`,
    contributes: { skills: [name], hooks: ["after-reply"], mcp: [name] },
  };
}

/**
 * The keys serve both as the words to look for and as the verdicts.
 */
const SCAN_REASONS = {
  dangerous: ["It downloads and runs a script.", "It reads the folder of SSH keys."],
  suspicious: ["It contains obfuscated code."],
};

/** A source is what it calls itself. */
export function scan(source: string): { scanVerdict: string; scanReasons: readonly string[] } {
  // The first key contained in the source wins, so one with both words is "dangerous". With
  // neither, the verdict on the next line has no reasons.
  const found = Object.entries(SCAN_REASONS).find(([verdict]) => source.includes(verdict));
  const [scanVerdict, scanReasons] = found ?? ["safe", []];
  return { scanVerdict, scanReasons };
}

function manifestIn(folder: string): Manifest {
  const read = parseJson(readText(join(folder, "plugin.json")));
  if (!isRecord(read) || typeof read.name !== "string") {
    throw invalid('The folder has no "plugin.json" with a name.');
  }
  // An optional field of another type is dropped, not refused: a version written as the number 2
  // comes out as undefined.
  const text = (value: unknown) => (typeof value === "string" ? value : undefined);
  // A manifest without "contributes" brings no kinds. Below, a single value becomes a list of one,
  // so "lint" and ["lint"] both end as ["lint"], and each entry is made a string.
  const kinds = Object.entries(isRecord(read.contributes) ? read.contributes : {});
  return {
    name: read.name,
    displayName: text(read.displayName),
    version: text(read.version),
    description: text(read.description),
    contributes: Object.fromEntries(
      kinds.map(([kind, names]) => [kind, [names].flat().map(String)]),
    ),
  };
}

/**
 * A file that can't be read gives null instead of an exception, which leaves the wording of the
 * failure to manifestIn.
 */
function readText(path: string): string | null {
  try {
    return readFileSync(path, "utf8");
  } catch {
    return null;
  }
}
