import { homedir, hostname } from "node:os";
import { basename } from "node:path";
import { EMAIL, HOST_CANDIDATE, IPV4, IPV6_CANDIDATE, NAMED, URL_PATTERN } from "./addresses.ts";
import { ABSOLUTE_PATH, BARE_FILE, OWN_FILE, RELATIVE_PATH } from "./paths.ts";
import { applyRule, type Piece, type Rule } from "./pieces.ts";
import { QUOTED } from "./quotes.ts";
import { isMixedRun, JWT_START, KEY_PREFIXES } from "./secret-text.ts";

const MAX_MESSAGE_LENGTH = 300;
const SCRUB_INPUT_LENGTH = 4 * MAX_MESSAGE_LENGTH;
const MIN_PHONE_DIGITS = 7;

/** An error's message on one short line, without what could name the user or open their accounts. */
export function scrubMessage(raw: string, names: readonly string[] = ownNames()): string {
  const text = cutAtWord(raw)
    .replace(/\p{Cc}/gu, " ")
    .replace(/\p{Cf}/gu, "")
    .replace(KEY_VALUE, "$1<secret>");
  const scrubbed = RULES.reduce<Piece[]>(applyRule, [{ text, isOpen: true }])
    .map((piece) => piece.text)
    .join("")
    .replace(/\s+/g, " ")
    .trim();
  const nameless = names.reduce((rest, name) => rest.replace(wordsLike(name), "<name>"), scrubbed);
  return [...nameless].slice(0, MAX_MESSAGE_LENGTH).join("");
}

/** No rule would know half a secret. */
function cutAtWord(raw: string): string {
  if (raw.length <= SCRUB_INPUT_LENGTH) return raw;
  const head = raw.slice(0, SCRUB_INPUT_LENGTH);
  return head.slice(0, head.search(/\s\S*$/) + 1);
}

/**
 * A secret may hold any character and come in any notation, so nobody can tell where it ends: all
 * that follows its name goes. A command's arguments are no safer. Inside a path or an address the
 * whole word goes anyway.
 */
const KEY_VALUE = new RegExp(
  "(?<!/\\S*)((?:" +
    // The runtime's "Unexpected token '<', ..." tells of a web page in place of an answer.
    "token(?: '[^\\p{L}\\p{N}]',)?|" +
    "secret(?!>)|passw|passphrase|pwd|credential|cookie|session|auth|bearer|signature|" +
    "\\bsig\\b|key\\b|command failed)[\\w-]*[\"'`\\\\\\]]*\\s*[=:]?\\s*(?:Bearer\\s+)?)(?=.*[\\p{L}\\p{N}]).+",
  "iu",
);

/** What this computer calls its user and itself. */
function ownNames(): string[] {
  const host = hostname();
  const names = [host, host.replace(/\..*/, ""), basename(homedir())];
  return names.filter(Boolean);
}

/** With what hangs on it, such as "jane:password". */
const wordsLike = (name: string) =>
  new RegExp(`(?<![\\p{L}\\p{N}])${RegExp.escape(name)}(?![\\p{L}\\p{N}])[^\\s<]*`, "giu");

const SECRET: Rule = {
  find: new RegExp(`\\b(?:${[JWT_START, ...KEY_PREFIXES].join("|")})[\\w.-]{8,}`, "g"),
  replace: () => "<secret>",
};

/** Our own bearers are this long, and one in 1,500 of them has no digit. */
const BEARER_RUN = /[\w-]{43}/;

const TOKEN_RUN: Rule = {
  find: /[\w+/=-]{20,}/g,
  replace: (run) => (isMixedRun(run) || BEARER_RUN.test(run) ? "<secret>" : undefined),
};

const DIGIT_GROUP: Rule = {
  find: /(?<![\w+])\+?\(?\d[\d\s().-]{5,28}\d(?!\w)/g,
  replace: (group) =>
    group.replace(/\D/g, "").length >= MIN_PHONE_DIGITS ? "<number>" : undefined,
};

/** The order matters: each rule sees only what those before it have left open. */
const RULES: readonly Rule[] = [
  ABSOLUTE_PATH,
  QUOTED,
  URL_PATTERN,
  OWN_FILE,
  EMAIL,
  RELATIVE_PATH,
  BARE_FILE,
  SECRET,
  IPV4,
  IPV6_CANDIDATE,
  HOST_CANDIDATE,
  NAMED,
  TOKEN_RUN,
  DIGIT_GROUP,
];
