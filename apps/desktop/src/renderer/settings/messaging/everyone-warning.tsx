import type { ReactNode } from "react";
import { focusIfLost } from "../../hands/use-focus-after.ts";
import { bringIntoView } from "../../ui/bring-into-view.ts";
import { Button } from "../../ui/button.tsx";

interface EveryoneWarningProps {
  children: ReactNode;
  /** The confirmation connects the bot at once, and that is under way. */
  connecting?: boolean;
  onCancel: () => void;
  onConfirm: () => void;
}

/** Asks before an agent is opened to every sender. */
export function EveryoneWarning({
  children,
  connecting,
  onCancel,
  onConfirm,
}: EveryoneWarningProps) {
  return (
    <div
      ref={bringIntoView}
      className="flex flex-col gap-3 rounded-control bg-warn-soft p-3 ring-1 ring-warn/25 ring-inset"
    >
      <div role="alert" className="text-ui text-warn">
        {children}
      </div>
      <div className="flex flex-wrap gap-2">
        {/* The button that asked for it may have given way to it. */}
        <Button ref={focusIfLost} size="small" disabled={connecting} onClick={onCancel}>
          Cancel
        </Button>
        <Button wraps size="small" disabled={connecting} onClick={onConfirm}>
          {connecting ? "Connecting…" : "I understand, allow everyone"}
        </Button>
      </div>
    </div>
  );
}
