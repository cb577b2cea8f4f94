import type { ReactNode } from "react";
import { isRecord, textOf } from "../../../shared/records.ts";
import { normalizeTool } from "../../chat-state/tool-names.ts";
import { detectLanguage } from "../code/languages.ts";
import { Markdown } from "../markdown/markdown.tsx";
import { Drawing } from "../pictures/drawing.tsx";
import { CodeArea } from "./code-area.tsx";
import { svgPreview } from "./svg-preview.ts";

/**
 * The file that a call wrote, as its reader would see it; null for every other call, and for one
 * whose input holds no text. A call that failed opens by itself, so it shows a drawing as text: some
 * keep the browser busy for ever.
 */
export function writtenFile(name: string, input: unknown, isError: boolean): ReactNode {
  if (normalizeTool(name) !== "write" || !isRecord(input)) return null;
  const { content } = input;
  if (typeof content !== "string") return null;
  const path = textOf(input.path);
  switch (path.split(".").at(-1)?.toLowerCase()) {
    case "md":
    case "mdx":
      return (
        <Markdown place="file" className="max-h-64 overflow-y-auto">
          {content}
        </Markdown>
      );
    case "svg": {
      const src = isError ? null : svgPreview(content);
      if (!src) return <CodeArea code={content} />;
      return (
        <div className="max-h-64 overflow-auto">
          <Drawing src={src} alt="SVG preview" maxHeight="15rem" />
        </div>
      );
    }
    case "json":
      return <CodeArea code={indented(content)} language="json" />;
    default:
      return <CodeArea code={content} language={detectLanguage(path)} />;
  }
}

/** Its numbers stay as they were written: read as numbers, long ids would end in zeros. */
function indented(json: string): string {
  try {
    const value = JSON.parse(json, (_, value, { source = "" }) =>
      typeof value === "number" ? JSON.rawJSON(source) : value,
    );
    return JSON.stringify(value, null, 2);
  } catch {
    return json;
  }
}
