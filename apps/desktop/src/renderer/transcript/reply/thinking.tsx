import { ChevronRight } from "lucide-react";
import { useState } from "react";
import { cx } from "../../ui/cx.ts";
import { Spinner } from "../../ui/spinner.tsx";

export function ThinkingIndicator() {
  return (
    <p role="status" className="flex h-6 items-center gap-2 text-ink-muted">
      <Spinner />
      Thinking…
    </p>
  );
}

/** What the model thought, for those who want to know. */
export function Thinking({ text }: { text: string }) {
  const [isOpen, setOpen] = useState(false);
  return (
    <div className="text-ink-faint text-small">
      <button
        type="button"
        aria-expanded={isOpen}
        onClick={() => setOpen(!isOpen)}
        className="-ml-1 flex h-6 items-center gap-1 rounded-small px-1 hover:text-ink"
      >
        <ChevronRight
          className={cx("size-3.5 transition-transform", isOpen && "rotate-90")}
          aria-hidden="true"
        />
        {isOpen ? "Hide thinking" : "Show thinking"}
      </button>
      {isOpen && (
        <p className="wrap-anywhere mt-1 ml-1.5 whitespace-pre-wrap border-line border-l pl-3.5 leading-5">
          {text}
        </p>
      )}
    </div>
  );
}
