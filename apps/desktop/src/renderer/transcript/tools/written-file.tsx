import { Markdown } from "../markdown/markdown.tsx";
import { CodeArea } from "./code-area.tsx";
import type { WrittenFilePreview } from "./written-file-preview.ts";

export function WrittenFile({ file }: { file: WrittenFilePreview }) {
  switch (file.kind) {
    case "markdown":
      return <Markdown className="max-h-64 overflow-y-auto">{file.content}</Markdown>;
    case "image":
      return (
        <div className="max-h-64 overflow-auto">
          <img src={file.src} alt="SVG preview" className="max-h-60 max-w-full" />
        </div>
      );
    case "code":
      return <CodeArea code={file.content} language={file.language} />;
  }
}
