import { Check, Copy } from "lucide-react";
import { visibleText } from "../../../shared/visible-text.ts";
import { HighlightedCode } from "../code/code-text.tsx";
import { useCopy } from "../use-copy.ts";

const labels = { idle: "Copy", pending: "Copying…", copied: "Copied", failed: "Copy" };

/** A block of code that an agent wrote, framed and ready to be copied. */
export function CodeBlock({ code, info }: { code: string; info: string }) {
  const [language] = info.split(/\s/);
  const [state, copy] = useCopy(code);
  return (
    <div
      dir="ltr"
      className="my-3 overflow-hidden rounded-control bg-panel ring-1 ring-line ring-inset"
    >
      <div className="flex h-8 select-none items-center justify-between border-line border-b pr-1 pl-3 text-ink-faint text-small">
        <span className="truncate font-mono">{info}</span>
        <button
          type="button"
          aria-label="Copy code"
          disabled={state === "pending"}
          onClick={copy}
          className="flex h-6 shrink-0 items-center gap-1.5 rounded-small px-2 hover:bg-hover hover:text-ink [&_svg]:size-3.5"
        >
          {state === "copied" ? <Check /> : <Copy />}
          {labels[state]}
        </button>
      </div>
      <pre className="-outline-offset-2 overflow-x-auto rounded-b-control px-3 py-2.5 font-mono text-small leading-5">
        {/* Lines that were out of sight would be cut off at the edge, were their box no wider. */}
        <code className="*:min-w-min">
          <HighlightedCode code={visibleText(code)} language={language} />
        </code>
      </pre>
      <div role="status">
        {state === "failed" && (
          <p className="border-line border-t px-3 py-1.5 text-bad text-small">
            Couldn't copy code. Try again.
          </p>
        )}
        {state === "copied" && <span className="sr-only">Code copied.</span>}
      </div>
    </div>
  );
}
