import type { ReactNode } from "react";
import { useKeptFocus } from "./use-kept-focus.ts";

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
  const item = useKeptFocus<HTMLLIElement>(stage);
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
