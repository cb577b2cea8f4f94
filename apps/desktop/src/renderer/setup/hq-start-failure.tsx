import { TriangleAlert } from "lucide-react";
import type { Failure } from "../asking/ipc-error.ts";
import { useWrite } from "../asking/use-write.ts";
import { adviceFor, type WayOut } from "../connection/creation-failure.ts";
import { QuitButton } from "../connection/waiting.tsx";
import { api } from "../lib/api.ts";
import { Button } from "../ui/button.tsx";
import { Screen, ScreenHeading } from "../ui/screen.tsx";
import { Alert } from "./alert.tsx";

interface HqStartFailureProps {
  readonly failure: Failure;
  readonly onRetry: () => void;
  readonly retrying?: boolean;
  readonly title?: string;
  /** What else may help, besides the way out that the reason itself has. */
  readonly extraAction?: WayOut | undefined;
  /** The way to another HQ. */
  readonly onEditConnection?: (() => void) | undefined;
  readonly showQuit?: boolean;
}

export function HqStartFailure({
  failure: { sentence, kind },
  onRetry,
  retrying = false,
  title = "Your HQ did not start",
  extraAction,
  onEditConnection,
  showQuit = true,
}: HqStartFailureProps) {
  const showingLog = useWrite(["The log", "shown"]);
  // One way at a time: each leads away from here.
  const leaving = useWrite(["Your HQ", "set up"]);
  const { hint, wayOut } = adviceFor(kind);
  const waysOut = [wayOut, extraAction].filter((way) => !!way);
  const isStuck = waysOut.some(({ isOnlyWay }) => isOnlyWay);
  return (
    <Screen>
      <TriangleAlert aria-hidden="true" className="mx-auto size-8 text-warn" />
      <ScreenHeading title={title} />
      <div className="flex flex-col gap-3 text-pretty text-center text-body">
        <p role="alert" className="break-words">
          Reason: {sentence}
        </p>
        <p className="text-ink-muted">{hint}</p>
      </div>
      <div className="flex flex-wrap justify-center gap-2">
        {!isStuck && (
          <Button
            look="primary"
            size="large"
            busy={retrying}
            disabled={leaving.busy}
            onClick={onRetry}
          >
            Try again
          </Button>
        )}
        {waysOut.map(({ label, run, isOnlyWay }) => (
          <Button
            key={label}
            look={isOnlyWay ? "primary" : "secondary"}
            size="large"
            disabled={leaving.busy}
            onClick={() => leaving.run(run)}
          >
            {label}
          </Button>
        ))}
      </div>
      <Alert>{leaving.failure}</Alert>
      <div className="flex flex-wrap justify-center gap-2">
        <Button look="quiet" onClick={() => showingLog.run(() => api.logsReveal("gateway"))}>
          Show the log
        </Button>
        {onEditConnection && (
          <Button look="quiet" disabled={retrying || leaving.busy} onClick={onEditConnection}>
            Edit HQ connection
          </Button>
        )}
        {showQuit && !waysOut.some(({ isQuit }) => isQuit) && <QuitButton />}
      </div>
      <Alert>{showingLog.failure}</Alert>
    </Screen>
  );
}
