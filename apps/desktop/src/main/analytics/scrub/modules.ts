import { looksLikeSecret } from "./secret-text.ts";

export const EXTERNAL = "external";

const MAX_MODULE_LENGTH = 256;
const MAX_RAW_MODULE_LENGTH = 1024;
const MODULE_CHARS = /^[\w@./-]+$/;
const OWN_FOLDERS = /^apps\/(?:desktop|hq)\/./;
const PACKAGES = "node_modules/";
const PACKAGE_PATH = /^(?:@[^/]+\/)?[^/]+\/./;

/** A place in our own code or in one of its packages; any other place says only "external". */
export function normalizeModule(raw: string): string {
  if (raw.length > MAX_RAW_MODULE_LENGTH) return EXTERNAL;
  const relative = repoRelative(raw.replaceAll("\\", "/"));
  const isHarmless =
    relative !== undefined &&
    relative.length <= MAX_MODULE_LENGTH &&
    !relative.includes("..") &&
    MODULE_CHARS.test(relative) &&
    !holdsPersonalData(relative);
  return isHarmless ? relative : EXTERNAL;
}

/**
 * Only at the start of a path, where the location roots put it: users have folders named "apps"
 * too, and what lies in those is theirs.
 */
export const isOwnModule = (path: string): boolean => OWN_FOLDERS.test(path);

function repoRelative(path: string): string | undefined {
  const at = path.lastIndexOf(PACKAGES);
  if (at === 0 || (at > 0 && path[at - 1] === "/")) {
    return PACKAGE_PATH.test(path.slice(at + PACKAGES.length)) ? path.slice(at) : undefined;
  }
  return isOwnModule(path) ? path : undefined;
}

function holdsPersonalData(relative: string): boolean {
  const withoutScope = relative.replace(/^node_modules\/@/, "");
  return withoutScope.includes("@") || relative.split("/").some(looksLikeSecret);
}
