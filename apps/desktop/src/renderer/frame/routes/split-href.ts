export interface RouterTarget {
  readonly to: string;
  readonly search?: Readonly<Record<string, string>>;
  readonly hash?: string;
  readonly replace?: true;
}

/** Makes a router navigation of a link; of a parameter that is given twice the last one wins. */
export function splitHref(href: string, replace = false): RouterTarget {
  const { pathname, search, hash } = new URL(href, "https://page.invalid");
  return {
    to: pathname,
    ...(search ? { search: Object.fromEntries(new URLSearchParams(search)) } : {}),
    ...(hash ? { hash: hash.slice(1) } : {}),
    ...(replace ? { replace } : {}),
  };
}
