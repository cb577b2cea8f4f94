import { Drawing } from "../markdown/drawing.tsx";
import { Markdown } from "../markdown/markdown.tsx";
import { CodeArea } from "./code-area.tsx";
import type { WrittenFilePreview } from "./written-file-preview.ts";

export function WrittenFile({ file }: { file: WrittenFilePreview }) {
  switch (file.kind) {
    case "markdown":
      return <Markdown className="max-h-64 overflow-y-auto">{file.content}</Markdown>;
    case "image":
      return (
        <div className="max-h-64 overflow-auto *:max-h-60">
          <Drawing src={file.src} alt="SVG preview" />
        </div>
      );
    case "code":
      return <CodeArea code={file.content} language={file.language} />;
  }
}
