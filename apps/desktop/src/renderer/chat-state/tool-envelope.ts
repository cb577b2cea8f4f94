/** What a tool gave, apart from the markup that the HQ puts around it for the model. */
interface ToolText {
  readonly path: string | undefined;
  readonly type: string | undefined;
  readonly content: string;
}

const HEADING = /\s*(?:<(path|type)>([\s\S]*?)<\/\1>|FilePath:.*|\(\d+ entr(?:y|ies)\)$)/gmy;
const OPENING = /^\s*<(entries|content|results)>/;
const ENTRY_COUNT = /(?:^|\n)\(\d+ entr(?:y|ies)\)\s*$/;

/** The same tags further in belong to the text itself, as in an XML file. */
export function readToolText(text: string): ToolText {
  const named = new Map<string | undefined, string | undefined>();
  let start = 0;
  for (const [heading, tag, value] of text.matchAll(HEADING)) {
    if (tag && named.has(tag)) break;
    named.set(tag, value);
    start += heading.length;
  }
  return {
    path: named.get("path"),
    type: named.get("type"),
    // The first line keeps its indentation.
    content: unwrapped(text.slice(start))
      .replace(ENTRY_COUNT, "")
      .replace(/^(?:\s*\n)?/, "")
      .trimEnd(),
  };
}

function unwrapped(text: string): string {
  const [opening, tag] = OPENING.exec(text) ?? [];
  if (!opening) return text;
  const body = text.slice(opening.length);
  const closing = `</${tag}>`;
  const end = body.lastIndexOf(closing);
  return end < 0 ? body : body.slice(0, end).trimEnd() + body.slice(end + closing.length);
}
