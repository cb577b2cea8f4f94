import { EMAIL, HOST_CANDIDATE, IPV4, IPV6_CANDIDATE, URL_PATTERN } from "./addresses.ts";
import { ABSOLUTE_PATH } from "./paths.ts";
import { applyRule, type Piece, type Rule } from "./pieces.ts";
import { cutUnclosedQuotes, QUOTED } from "./quotes.ts";
import { isMixedRun, JWT_START, KEY_PREFIXES } from "./secret-text.ts";

const MAX_MESSAGE_LENGTH = 300;
const SCRUB_INPUT_LENGTH = 4 * MAX_MESSAGE_LENGTH;
const MIN_PHONE_DIGITS = 7;

/** An error's message on one short line, without what could name the user or open their accounts. */
export function scrubMessage(raw: string): string {
  const text = cutAtWord(raw)
    .replace(/\p{Cc}/gu, " ")
    .replace(/\p{Cf}/gu, "");
  const scrubbed = RULES.reduce<Piece[]>(applyRule, [{ text, isOpen: true }])
    .map((piece) => piece.text)
    .join("")
    .replace(/\s+/g, " ")
    .trim();
  return [...scrubbed].slice(0, MAX_MESSAGE_LENGTH).join("");
}

/** No rule would know half a secret. */
function cutAtWord(raw: string): string {
  if (raw.length <= SCRUB_INPUT_LENGTH) return raw;
  const head = raw.slice(0, SCRUB_INPUT_LENGTH);
  return head.slice(0, head.search(/\s\S*$/) + 1);
}

const DOCUMENT_EXTENSIONS =
  "pdf|docx?|xlsx?|pptx?|csv|txt|rtf|md|pages|numbers|key|odt|ods|png|jpe?g|heic|gif|webp|tiff?|" +
  "mov|mp4|m4a|mp3|wav|zip|eml|msg";

const FILE_CHARS = String.raw`[\p{L}\p{M}\p{N}_./\\-]`;

/** With the folders before it: not every path begins in a place that is known here. */
const BARE_FILE: Rule = {
  find: new RegExp(
    String.raw`(?<!${FILE_CHARS})${FILE_CHARS}+\.(?:${DOCUMENT_EXTENSIONS})(?!\w|\.\w)`,
    "giu",
  ),
  replace: () => "<file>",
};

const BEARER: Rule = {
  find: /\bBearer\s{1,16}[^\s'"`]{1,4096}/gi,
  replace: () => "Bearer <secret>",
};

/** It also matches a first part alone, so that a long one is stepped over once, not many times. */
const JWT: Rule = {
  find: new RegExp(String.raw`\b${JWT_START}[\w-]{1,4096}(?:\.[\w-]{1,4096}\.[\w-]{0,4096})?`, "g"),
  replace: (match) => (match.includes(".") ? "<secret>" : undefined),
};

const KEY_PREFIX: Rule = {
  find: new RegExp(String.raw`\b(?:${KEY_PREFIXES.join("|")})[\w-]{8,4096}`, "g"),
  replace: () => "<secret>",
};

/** The first ones also end longer names, such as "chatToken" and "client_secret". */
const SECRET_KEYS =
  "token|api[_-]?key|secret|password|passwd|" +
  String.raw`\b(?:pwd|auth|authorization|session|sessionid|sig|signature)`;
const SECRET_VALUE = `"[^"]+"|'[^']+'|(?:Basic )?[^\\s&,;'"\`]{1,4096}`;

const KEY_VALUE: Rule = {
  find: new RegExp(`(?:${SECRET_KEYS})["']?\\s{0,4}[=:]\\s{0,4}(?:${SECRET_VALUE})`, "gi"),
  replace: (match) => match.replace(/([=:]\s*).*/, "$1<secret>"),
};

/** Our own bearers are this long, and one in 1,500 of them has no digit. */
const BEARER_RUN = /[\w-]{43}/;

const TOKEN_RUN: Rule = {
  find: /[\w+/=-]{20,4096}/g,
  replace: (run) => (isMixedRun(run) || BEARER_RUN.test(run) ? "<secret>" : undefined),
};

const DIGIT_GROUP: Rule = {
  find: /(?<![\w+])\+?\(?\d[\d\s().-]{5,28}\d(?!\w)/g,
  replace: (group) => (countDigits(group) >= MIN_PHONE_DIGITS ? "<number>" : undefined),
};

const countDigits = (text: string) => text.replace(/\D/g, "").length;

/** The order matters: each rule sees only what those before it have left open. */
const RULES: readonly Rule[] = [
  QUOTED,
  cutUnclosedQuotes,
  URL_PATTERN,
  ABSOLUTE_PATH,
  BARE_FILE,
  EMAIL,
  BEARER,
  JWT,
  KEY_PREFIX,
  KEY_VALUE,
  IPV4,
  IPV6_CANDIDATE,
  HOST_CANDIDATE,
  TOKEN_RUN,
  DIGIT_GROUP,
];
