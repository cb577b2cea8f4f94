const { env } = process;

/** The user's languages as the desktop names them ("de_DE.UTF-8:en"), most wanted first. */
export function preferredLanguages(): string[] {
  const names = [...(env.LANGUAGE ?? "").split(":"), systemLocale()];
  const languages = names.map(toTag).filter((tag) => tag !== "");
  return [...new Set(languages)];
}

export const systemLocale = () => toTag(env.LC_ALL || env.LC_MESSAGES || env.LANG || "");

function toTag(name: string) {
  const [tag = ""] = name.split(/[.@]/);
  return /^(C|POSIX)$/.test(tag) ? "" : tag.replace("_", "-");
}
