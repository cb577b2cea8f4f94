import { TriangleAlert } from "lucide-react";
import { QuitButton } from "../frame/launch/waiting.tsx";
import { api } from "../lib/bridge.ts";
import { Button } from "../ui/button.tsx";

interface HqStartFailureProps {
  reason: string;
  retrying: boolean;
  onRetry: () => void;
}

export function HqStartFailure({ reason, retrying, onRetry }: HqStartFailureProps) {
  const showLog = () => {
    api()
      .logsReveal("gateway")
      .catch((error) => console.warn("Could not show the log", error));
  };
  return (
    <div className="flex max-w-md flex-col items-center gap-3 text-center text-body">
      <TriangleAlert aria-hidden="true" className="size-8 text-warn" />
      <h1 className="font-semibold text-heading">Your HQ did not start</h1>
      <p role="alert" className="break-words">
        Reason: {reason}
      </p>
      <p className="text-ink-muted">
        Try again. If it fails again, send us the log. Nothing is lost.
      </p>
      <div className="mt-3 flex gap-2">
        <Button look="primary" size="large" busy={retrying} onClick={onRetry}>
          Try again
        </Button>
        <Button size="large" onClick={showLog}>
          Show the log
        </Button>
      </div>
      <QuitButton />
    </div>
  );
}
