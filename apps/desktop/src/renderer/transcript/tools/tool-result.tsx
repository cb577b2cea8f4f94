/*
 * Picks the view for a finished call, and the order of the checks decides: an error, a diff, no
 * content, a folder, numbered source, a short text and, failing all these, a code area. The first
 * two are drawn as they came; the others go by what readToolText finds in the result.
 */
import { isRecord } from "../../../shared/records.ts";
import { readToolText } from "../../chat-state/tool-envelope.ts";
import { normalizeTool } from "../../chat-state/tool-names.ts";
import { EMPTY_DIRECTORY, fitsInline } from "../../chat-state/tool-result.ts";
import { detectLanguage } from "../code/languages.ts";
import { CodeArea } from "./code-area.tsx";
import { DiffView } from "./diff-view.tsx";
import { DirectoryListing } from "./directory-listing.tsx";
import { SourceCode } from "./source-code.tsx";

interface ToolResultProps {
  name: string;
  input: unknown;
  result: string;
  isError: boolean;
  /** Of an edit. */
  diff: string;
}

/** What a finished call gave, in the view that suits it. */
export function ToolResult({ name, input, result, isError, diff }: ToolResultProps) {
  // The error text isn't parsed, so anything that looks like an envelope in it stays visible.
  if (isError) return <CodeArea code={result} className="text-bad" />;
  const inputPath = isRecord(input) && typeof input.path === "string" ? input.path : undefined;
  if (diff) return <DiffView diff={diff} path={inputPath} />;

  const { path, type, content } = readToolText(result);
  // An empty file's text has an envelope all the same.
  if (content === "") return <p className="text-ink-faint text-small italic">No output</p>;

  // The path named in the result goes before the one in the input.
  const language = detectLanguage(path ?? inputPath);
  const pathLine = path && <PathLine path={path} />;
  const isRead = normalizeTool(name) === "read";
  // Limited to reads: a command may well print "7|Alice", and that column belongs to its output.
  const isNumbered = isRead && isNumberedSource(content);

  // The lines of a file may look like names too.
  const isDirectory = type
    ? type === "directory" && content !== EMPTY_DIRECTORY
    : path && !isNumbered && isDirectoryListing(content);
  if (isDirectory) {
    return (
      <>
        {pathLine}
        <DirectoryListing content={content} />
      </>
    );
  }
  if (isNumbered) return <SourceCode content={content} language={language} />;
  // Short text stands alone, without its path.
  if (fitsInline(content)) {
    return <p className="wrap-anywhere font-mono text-good text-small">{content}</p>;
  }
  // A read in a known language leaves out the path line too.
  return (
    <>
      {!(isRead && language) && pathLine}
      <CodeArea code={content} language={language} />
    </>
  );
}

const PathLine = ({ path }: { path: string }) => (
  <p title={path} className="mb-1.5 truncate font-mono text-ink-faint text-small">
    {path}
  </p>
);

/** Most lines begin with their number. */
const isNumberedSource = (text: string): boolean => mostLines(text, /^\s*\d+[\t|]/);

/** Most lines begin as a file's name does. */
const isDirectoryListing = (text: string): boolean => mostLines(text, /^\s*[.@\w]/);

function mostLines(text: string, look: RegExp): boolean {
  // Blank lines count neither for nor against.
  const lines = text.split("\n").filter((line) => line.trim() !== "");
  // More than half must match, out of at least two: 2 of 3 are enough, 2 of 4 are not, and a
  // single line never is.
  return lines.length >= 2 && lines.filter((line) => look.test(line)).length > lines.length / 2;
}
