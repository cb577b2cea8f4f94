import { type RefObject, useLayoutEffect, useState } from "react";

/** Whether a box is lower than its `content`, in every width that it gets. */
export function useOverflow(box: RefObject<Element | null>, content: unknown): boolean {
  const [overflows, setOverflows] = useState(false);
  // biome-ignore lint/correctness/useExhaustiveDependencies: other content may be higher
  useLayoutEffect(() => {
    const element = box.current;
    if (!element) return;
    const measure = () => setOverflows(element.scrollHeight > element.clientHeight);
    const observer = new ResizeObserver(measure);
    observer.observe(element);
    measure();
    return () => observer.disconnect();
  }, [box, content]);
  return overflows;
}
