import { HOSTED_SERVICES } from "../../launch/hosted-services.ts";
import { scrubPath } from "./paths.ts";
import type { Rule } from "./pieces.ts";

const OWN_DOMAIN = HOSTED_SERVICES.domain;
const PORT = /:\d+$/;

/** Without a port only these endings tell a host from a file or a member such as "user.name". */
const HOST_LABELS = new Set(
  (
    "com net org io ai dev app co sg uk us de jp cn in au ca fr nl eu me tv xyz cloud tech site " +
    "online info biz gov edu arpa local lan internal home localdomain"
  ).split(" "),
);

export const URL_PATTERN: Rule = {
  find: /\b[A-Za-z][A-Za-z0-9+.-]{0,15}:\/\/[^\s'"`<>()]{0,4096}/g,
  replace: scrubUrl,
};

export const EMAIL: Rule = {
  find: /[\w.%+-]{1,64}@[A-Za-z0-9.-]{1,253}\.[A-Za-z]{2,24}/g,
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

export const HOST_CANDIDATE: Rule = {
  find: /(?<![\w@/.-])(?:[a-z\d](?:[a-z\d-]{0,61}[a-z\d])?\.){1,8}[a-z]{2,24}(?::\d{1,5})?(?![\w-]|\.\w)/gi,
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
  return /^[a-z\d.-]+$/.test(host) && isOwnHost(host) ? `${scheme}://${host}` : "<url>";
}

function isIpv6(candidate: string): boolean {
  const address = candidate.replace(/^\[|\](?::\d+)?$/g, "").replace(/%.*/, "");
  return (
    /^[\da-f:]+$/i.test(address) &&
    /[\da-f]/i.test(address) &&
    (address.includes("::") || address.split(":").length > 4)
  );
}

function isForeignHost(candidate: string): boolean {
  const host = candidate.replace(PORT, "");
  if (isOwnHost(host.toLowerCase())) return false;
  return host !== candidate || HOST_LABELS.has(host.slice(host.lastIndexOf(".") + 1));
}

const isOwnHost = (host: string) => host === OWN_DOMAIN || host.endsWith(`.${OWN_DOMAIN}`);
