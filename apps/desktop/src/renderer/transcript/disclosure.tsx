import { useState } from "react";
import { Chevron } from "../ui/chevron.tsx";
import { KeptSelection } from "./kept-selection.ts";
import { LongText } from "./long-text.tsx";

interface DisclosureProps {
  /** What the button shows and hides. */
  what: string;
  children: string;
}

/** A text that few want to read, behind a quiet button. */
export function Disclosure({ what, children }: DisclosureProps) {
  const [isOpen, setOpen] = useState(false);
  return (
    <div className="text-ink-faint text-small">
      <button
        type="button"
        aria-expanded={isOpen}
        onClick={() => setOpen(!isOpen)}
        className="-ml-1 flex h-6 items-center gap-1 rounded-small px-1 -outline-offset-2 hover:text-ink"
      >
        <Chevron />
        {isOpen ? "Hide" : "Show"} {what}
      </button>
      {isOpen && (
        <p dir="auto" className="wrap-anywhere ms-1.5 mt-1 border-line border-s ps-3.5 leading-5">
          <KeptSelection>
            <LongText>{children}</LongText>
          </KeptSelection>
        </p>
      )}
    </div>
  );
}
