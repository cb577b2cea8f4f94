const { env } = process;

/** The user's languages as the desktop names them ("de_DE.UTF-8:en"), most wanted first. */
export function preferredLanguages(): string[] {
  const names = [...(env.LANGUAGE ?? "").split(":"), systemLocale()];
  const languages = names.map(toTag).filter((tag) => tag !== "");
  return [...new Set(languages)];
}

const localeName = (category = env.LC_MESSAGES) => env.LC_ALL || category || env.LANG || "";

export const systemLocale = () => toTag(localeName());

/** Dates are written as in the user's country, whatever the language of the texts. */
export const countryCode = () => /_([A-Z]{2})\b/.exec(localeName(env.LC_TIME))?.[1] ?? "";

/**
 * For Chromium. Where the locale is plain "C" or isn't installed, it can't name its files in a folder
 * with an umlaut, and each page waits for them for half a minute. Its language stays the user's.
 */
export const browserEnvironment = () => ({
  ...env,
  LC_ALL: "C.UTF-8",
  LANGUAGE: [env.LANGUAGE, localeName()].filter(Boolean).join(":"),
});

function toTag(name: string) {
  const [tag = ""] = name.split(/[.@]/);
  return /^(C|POSIX)$/.test(tag) ? "" : tag.replace("_", "-");
}
