import { type ReactNode, useEffect, useRef } from "react";
import { focusIfLost } from "../../hands/use-focus-after.ts";
import { bringIntoView } from "../../ui/bring-into-view.ts";

interface PlatformProps {
  readonly name: string;
  /** What to do next on this kind of phone. */
  readonly advice: string | null;
  readonly action?: ReactNode;
  /** Changes when the action makes room for something else, or comes back. */
  readonly stage?: string;
  readonly children?: ReactNode;
}

/** One kind of phone in the pairing card. */
export function Platform({ name, advice, action, stage, children }: PlatformProps) {
  const item = useRef<HTMLLIElement>(null);
  const shownStage = useRef(stage);
  useEffect(() => {
    if (shownStage.current === stage) return;
    shownStage.current = stage;
    // The pressed button may be gone, and what it brought about lie below the part in sight.
    focusIfLost(item.current);
    if (document.activeElement === item.current) bringIntoView(item.current);
  }, [stage]);
  return (
    <li
      ref={item}
      tabIndex={-1}
      className="flex flex-col gap-4 border-line border-t p-4 outline-none"
    >
      <div className="flex flex-wrap items-center justify-between gap-x-4 gap-y-3">
        <p className="min-w-0 grow basis-40 text-ink-muted">
          <strong className="font-medium text-ink">{name}:</strong> {advice}
        </p>
        {action}
      </div>
      {children}
    </li>
  );
}
