import type { ReactNode } from "react";
import { useWrite } from "../../../asking/use-write.ts";
import { api } from "../../../lib/api.ts";
import { bringIntoView } from "../../../ui/bring-into-view.ts";
import { Button } from "../../../ui/button.tsx";
import { FailureLine } from "../../../ui/failure-line.tsx";

/** The button after what it does. The main process asks first, and then starts the application anew. */
export function ResetHq({ children }: { children: ReactNode }) {
  const reset = useWrite(["The HQ", "reset"]);
  return (
    <>
      <div className="flex flex-wrap items-center justify-between gap-x-4 gap-y-3">
        <div className="min-w-0 grow basis-40 text-ink-muted">{children}</div>
        <Button look="danger" disabled={reset.busy} onClick={() => reset.run(() => api.hqReset())}>
          Reset HQ…
        </Button>
      </div>
      {reset.failure && (
        // The button may stand at the window's foot.
        <div ref={bringIntoView}>
          <FailureLine>{reset.failure}</FailureLine>
        </div>
      )}
    </>
  );
}
