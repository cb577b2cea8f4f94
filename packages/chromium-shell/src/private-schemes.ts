import type { CustomScheme } from "electron";

/**
 * Chromium can't load a scheme of the application's own. The layer loads an https host that exists
 * nowhere in its place and answers it itself. The two addresses are translated here, both ways, so
 * that the application only ever sees its own.
 */
const HOST_END = ".invalid";

const schemes = new Set<string>();

export function registerSchemesAsPrivileged(customSchemes: CustomScheme[]) {
  for (const { scheme } of customSchemes) schemes.add(scheme);
}

export const isPrivateScheme = (scheme: string) => schemes.has(scheme);

export function toChromiumUrl(url: string): string {
  const [, scheme, host, rest] = /^([a-z][a-z\d+.-]*):\/\/([^/?#]*)(.*)$/is.exec(url) ?? [];
  return scheme && host !== undefined && schemes.has(scheme)
    ? `https://${host}.${scheme}${HOST_END}${rest}`
    : url;
}

export function fromChromiumUrl(url: string): string {
  const [, host, scheme, rest] = /^https:\/\/([^/?#]*)\.([^./?#]+)\.invalid(.*)$/s.exec(url) ?? [];
  return scheme && schemes.has(scheme) ? `${scheme}://${host}${rest}` : url;
}

/** The addresses, as Chromium knows them, that the layer answers itself. */
export const privateUrlPatterns = () =>
  Array.from(schemes, (scheme) => `https://*.${scheme}${HOST_END}/*`);
