import { useEffect, useRef, useState } from "react";
import { cx } from "../ui/cx.ts";

/** A long value scrolls in a frame of its own, also by keyboard. */
export function FieldValue({ value }: { value: string }) {
  const box = useRef<HTMLElement>(null);
  const [scrolls, setScrolls] = useState(false);

  useEffect(() => {
    const element = box.current;
    if (!element || !value) return;
    const measure = () => setScrolls(element.scrollHeight > element.clientHeight);
    const observer = new ResizeObserver(measure);
    observer.observe(element);
    measure();
    return () => observer.disconnect();
  }, [value]);

  return (
    <dd
      ref={box}
      tabIndex={scrolls ? 0 : undefined}
      className={cx(
        "wrap-anywhere max-h-60 overflow-y-auto whitespace-pre-wrap",
        scrolls && "rounded-control border border-line-strong px-3 py-2",
      )}
    >
      {value}
    </dd>
  );
}
