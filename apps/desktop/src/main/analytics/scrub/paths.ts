import { EXTERNAL, normalizeModule } from "./modules.ts";
import type { Rule, Span } from "./pieces.ts";

const PATH_CHARS = "[^\\s'\"`<>(),;]";
const PATH_START = [
  "/(?:Users|home|private|var|tmp|Volumes|root|opt|mnt|media|run|srv)/",
  String.raw`(?<![A-Za-z0-9])[A-Za-z]:[\\/]`,
  String.raw`(?<![\w~])~/`,
  String.raw`\\\\[^\s\\]{1,255}\\`,
].join("|");
const PATH_HEAD = new RegExp(`(?:${PATH_START})${PATH_CHARS}*`, "g");
const WORD = new RegExp(String.raw`\s(?![/\\~]|[A-Za-z]:[\\/])${PATH_CHARS}+`, "y");
const FILE_END = /\.(?=\d{0,7}[A-Za-z])[A-Za-z0-9]{1,8}(?::\d+){0,2}$/;
const POSITION = /(?::\d{1,9}){1,2}$/;

const MAX_WORDS = 12;
const MAX_INNER_WORD = 255;

export const ABSOLUTE_PATH: Rule = { find: paths, replace: scrubPath };

export function scrubPath(path: string): string {
  const position = POSITION.exec(path)?.[0] ?? "";
  const module = normalizeModule(path.slice(0, path.length - position.length));
  return module === EXTERNAL ? "<path>" : module + position;
}

/** Names of files and folders hold spaces, so a path may reach over the words that follow it. */
function* paths(text: string): Iterable<Span> {
  let done = 0;
  while (true) {
    const head = matchFrom(PATH_HEAD, text, done);
    if (!head) return;
    const start = head.index;
    done = start + head[0].length;
    if (!FILE_END.test(head[0])) done = continuation(text, done);
    // Nobody can tell where the name of a folder ends, so all that may belong to it goes.
    if (!isComplete(text.slice(start, done))) done = words(text, done).at(-1)?.end ?? done;
    yield { start, end: done };
  }
}

const isComplete = (path: string) => FILE_END.test(path) || /[/\\]$/.test(path);

/** The end of the last word that is plainly still part of the path. */
function continuation(text: string, from: number): number {
  let last = from;
  for (const { word, end } of words(text, from, MAX_WORDS)) {
    if (FILE_END.test(word)) return end;
    if (/[/\\]/.test(word)) last = end;
    if (word.length > MAX_INNER_WORD) break;
  }
  return last;
}

function words(text: string, from: number, max = Number.POSITIVE_INFINITY) {
  const found: { readonly word: string; readonly end: number }[] = [];
  let end = from;
  while (found.length < max) {
    const spaced = matchFrom(WORD, text, end)?.[0];
    if (!spaced) break;
    end += spaced.length;
    found.push({ word: spaced.slice(1), end });
  }
  return found;
}

function matchFrom(pattern: RegExp, text: string, from: number): RegExpExecArray | null {
  pattern.lastIndex = from;
  return pattern.exec(text);
}
