/** Makes a router navigation of a link; of a parameter that is given twice the last one wins. */
export function splitHref(href: string, replace = false) {
  const { pathname, search, hash } = new URL(href, "https://page.invalid");
  return {
    to: pathname,
    ...(search ? { search: Object.fromEntries(new URLSearchParams(search)) } : {}),
    ...(hash ? { hash: hash.slice(1) } : {}),
    ...(replace ? { replace } : {}),
  };
}
