import type { MarkdownIt } from "markdown-it";

type Linkify = MarkdownIt["linkify"];

/**
 * Bare addresses become links when they begin with a scheme or "www.". The parser would guess more:
 * "README.md" is a file here, not a web site in Moldova.
 */
export function bareLinks({ linkify }: MarkdownIt): void {
  linkify.set({ fuzzyLink: false });
  linkify.add("//", null);
  for (const scheme of ["http:", "https:"]) linkify.add(scheme, { validate: addressLength });
  linkify.add("www.", {
    validate: (text, position, self) =>
      Math.max(0, addressLength(`//${text.slice(position)}`, 0, self) - 2),
    normalize: (match) => {
      match.url = `http://${match.url}`;
    },
  });
}

/** Without the marks that belong to the sentence around it, as in "https://example.com: a site". */
function addressLength(text: string, position: number, { re }: Linkify): number {
  const address = re.get_http_validator();
  address.lastIndex = position;
  return address.exec(text)?.[0].replace(/[:*_~]+$/, "").length ?? 0;
}
