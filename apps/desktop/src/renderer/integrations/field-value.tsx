import { useRef } from "react";
import { HIDDEN_MARK } from "../../shared/visible-text.ts";
import { useOverflow } from "../lib/use-overflow.ts";
import { cx } from "../ui/cx.ts";

/** A long value scrolls in a frame of its own, also by keyboard. */
export function FieldValue({ value }: { value: string }) {
  const box = useRef<HTMLElement>(null);
  const scrolls = useOverflow(box, value);
  return (
    <dd
      ref={box}
      tabIndex={scrolls ? 0 : undefined}
      className={cx(
        "wrap-anywhere max-h-60 overflow-y-auto",
        scrolls && "rounded-control border border-line-strong px-3 py-2",
      )}
    >
      {value.split(HIDDEN_MARK).map((piece, index) =>
        index % 2 === 0 ? (
          piece
        ) : (
          // biome-ignore lint/suspicious/noArrayIndexKey: marks have nothing but their place
          <mark key={index} className="rounded-small bg-warn-soft px-1 text-small text-warn">
            {piece}
          </mark>
        ),
      )}
    </dd>
  );
}
