import { constants } from "node:os";
import { EXTERNAL, normalizeModule } from "./modules.ts";
import type { Rule } from "./pieces.ts";

const DOCUMENTS =
  "pdf|docx?|xlsx?|pptx?|csv|txt|rtf|md|pages|numbers|key|odt|ods|png|jpe?g|heic|gif|webp|tiff?|" +
  "mov|mp4|m4a|mp3|wav|zip|eml|msg";
const PROGRAM_FILES = "[cm]?[jt]sx?|json|node|asar|db|sqlite|sock|log|pem";
const POSITION = "(?::\\d{1,9}){0,2}";

/** The system's names for what went wrong, such as "ENOENT"; no file is called that. */
export const ERROR_CODE = `(?:${Object.keys(constants.errno).join("|")}|ERR_[A-Z_]+)`;

/**
 * Nobody can tell where a name with spaces ends. So a path reaches up to a file's ending, a last
 * slash or the error's code, and without one of them to the end of the text. Where it begins behind
 * a quote, the quote tells.
 */
export const ABSOLUTE_PATH: Rule = {
  find: new RegExp(
    "(?<![\\p{L}\\p{N}_.~/\\\\'\"`‘“]|:(?=//))" +
      String.raw`(?:~|\.{0,2}|[a-z]:)[\\/](?!\\*["'\s]).*?` +
      String.raw`(?:\.(?:${DOCUMENTS}|${PROGRAM_FILES})${POSITION}(?![\w\\/-]|\.\w)` +
      String.raw`|[\\/](?=\s|$)|(?=\s${ERROR_CODE}\b)|$)`,
    "giu",
  ),
  replace: scrubPath,
};

export const OWN_FILE: Rule = {
  find: /(?<![\w@.\\/-])(?:apps|node_modules)\/[\w@./-]+(?::\d{1,9}){0,2}/g,
  replace: scrubPath,
};

export const RELATIVE_PATH: Rule = { find: /[^\s<>]*[\\/][^\s<>]*/g, replace: () => "<path>" };

export const BARE_FILE: Rule = {
  find: new RegExp(String.raw`[\p{L}\p{M}\p{N}_.-]+\.(?:${DOCUMENTS})(?!\w|\.\w)`, "giu"),
  replace: () => "<file>",
};

export function scrubPath(path: string): string {
  const position = /(?::\d{1,9}){1,2}$/.exec(path)?.[0] ?? "";
  const module = normalizeModule(path.slice(0, path.length - position.length));
  return module === EXTERNAL ? "<path>" : module + position;
}
