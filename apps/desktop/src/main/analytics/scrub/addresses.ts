/*
 * Finds URLs, e-mail addresses, IP addresses and host names in a message and gives the placeholder
 * that takes their place. Some patterns only propose candidates: where the callback returns
 * undefined, the text stays as it is and open to later rules. Hosts under the app's own domain are
 * kept.
 */
import { HOSTED_SERVICES } from "../../launch/hosted-services.ts";
import { scrubPath } from "./paths.ts";
import type { Rule } from "./pieces.ts";

const OWN_DOMAIN = HOSTED_SERVICES.domain;
const PORT = /:\d+$/;
const PROGRAM_FILE = /\.[cm]?[jt]sx?$/;

export const URL_PATTERN: Rule = {
  find: /\b[A-Za-z][A-Za-z0-9+.-]{0,15}:\/\/\S*/g,
  replace: scrubUrl,
};

export const EMAIL: Rule = {
  find: /[^\s@'"]+@[^\s@]+/g,
  replace: () => "<email>",
};

/** A full stop may follow an address, as long as it ends the sentence and not the address. */
export const IPV4: Rule = {
  find: /(?<![\w.])\d{1,3}(?:\.\d{1,3}){3}(?::\d{1,5})?(?!\w|\.\w)/g,
  replace: () => "<ip>",
};

export const IPV6_CANDIDATE: Rule = {
  find: /(?<![\w.:])\[?[\da-fA-F:]{2,45}(?:%[\w.]{1,32})?\]?(?::\d{1,5})?(?![\w:]|\.\w)/g,
  replace: (candidate) => (isIpv6(candidate) ? "<ip>" : undefined),
};

/** A name without a dot is told by the word before it. */
export const NAMED: Rule = {
  find: /\b(?:[Uu]ser(?:name)?|[Hh]ost(?:name)?|ENOTFOUND|EAI_AGAIN)[\s=:]+[^\s<]\S*(?: \p{Lu}\S*)*/gu,
  replace: (match) => match.replace(/[\s=:].*/, " <name>"),
};

/** A runtime quotes the program itself where something "is not a function". */
export const HOST_CANDIDATE: Rule = {
  find: /(?<![\p{L}\p{N}_@/-])(?:[\p{L}\d](?:[\p{L}\d-]{0,61}[\p{L}\d])?\.){1,8}\p{L}[\p{L}\d-]{1,23}(?::\d{1,5})?(?![\w-]|\.\w| is not (?:a (?:function|constructor)|iterable))/gu,
  replace: (candidate) => (isForeignHost(candidate) ? "<host>" : undefined),
};

function scrubUrl(url: string): string {
  const divide = url.indexOf("://");
  const scheme = url.slice(0, divide).toLowerCase();
  const rest = url.slice(divide + "://".length);
  if (scheme === "file") return scrubPath(rest);
  const [authority = ""] = rest.split(/[/?#]/, 1);
  const host = authority
    .slice(authority.lastIndexOf("@") + 1)
    .replace(PORT, "")
    .toLowerCase();
  // Even an own host loses its path, query, port and user info.
  return /^[a-z\d.-]+$/.test(host) && isOwnHost(host) ? `${scheme}://${host}` : "<url>";
}

function isIpv6(candidate: string): boolean {
  // Brackets, port and zone go first, so [fe80::1%en0]:80 becomes fe80::1. Without a double colon
  // at least five groups are needed, which leaves the time 12:30:45 alone.
  const address = candidate.replace(/^\[|\](?::\d+)?$/g, "").replace(/%.*/, "");
  return (
    /^[\da-f:]+$/i.test(address) &&
    /[\da-f]/i.test(address) &&
    (address.includes("::") || address.split(":").length > 4)
  );
}

function isForeignHost(candidate: string): boolean {
  const host = candidate.replace(PORT, "").toLowerCase();
  return !isOwnHost(host) && !PROGRAM_FILE.test(host);
}

/**
 * The dot before the domain keeps notorvanta.example from passing as a subdomain.
 */
const isOwnHost = (host: string) => host === OWN_DOMAIN || host.endsWith(`.${OWN_DOMAIN}`);
