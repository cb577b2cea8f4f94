import { parseJson } from "../../../shared/json.ts";
import { isRecord } from "../../../shared/records.ts";
import { normalizeTool } from "../../chat-state/tool-names.ts";
import { detectLanguage } from "../code/languages.ts";
import { svgPreview } from "./svg-preview.ts";

/** A file that a tool wrote, as its preview shows it. */
export type WrittenFilePreview =
  | { readonly kind: "markdown"; readonly content: string }
  | { readonly kind: "image"; readonly src: string }
  | { readonly kind: "code"; readonly content: string; readonly language?: string | undefined };

/**
 * Null for every other call, and for one whose input holds no text. A call that failed opens by
 * itself, so it shows a drawing as text: some keep the browser busy for ever.
 */
export function writtenFile(
  name: string,
  input: string,
  isError: boolean,
): WrittenFilePreview | null {
  const fields = normalizeTool(name) === "write" ? parseJson(input) : null;
  if (!isRecord(fields) || typeof fields.content !== "string") return null;
  const { content } = fields;
  const path = typeof fields.path === "string" ? fields.path : "";
  switch (path.split(".").at(-1)?.toLowerCase()) {
    case "md":
    case "mdx":
      return { kind: "markdown", content };
    case "svg": {
      const src = isError ? null : svgPreview(content);
      return src ? { kind: "image", src } : { kind: "code", content };
    }
    case "json":
      return { kind: "code", content: indented(content), language: "json" };
    default:
      return { kind: "code", content, language: detectLanguage(path) };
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
