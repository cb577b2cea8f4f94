import type { MarkdownIt } from "markdown-it";

const ADDRESS = /^[\w-]+(?:\.[\w-]+)+(?:[/?#][^\s<]*[^\s<.,:;!?"'*_~)])?/;

/**
 * Bare addresses become links when they begin with a scheme or "www.". The parser would guess more:
 * "README.md" is a file here, not a web site in Moldova.
 */
export function wwwLinks({ linkify }: MarkdownIt): void {
  linkify.set({ fuzzyLink: false });
  linkify.add("www.", {
    validate: (text, position) => ADDRESS.exec(text.slice(position))?.[0].length ?? 0,
    normalize: (match) => {
      match.url = `http://${match.url}`;
    },
  });
}
