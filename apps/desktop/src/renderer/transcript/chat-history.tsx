import { type ReactNode, useRef, useState } from "react";
import { Button } from "../ui/button.tsx";
import { FailureLine } from "../ui/failure-line.tsx";

interface ChatHistoryProps {
  /** Where the next older page begins; null once the first message is there. */
  nextCursor: string | null;
  online: boolean;
  onLoadOlder: () => Promise<"loaded" | "stale" | "superseded">;
  /** The chat stops following its newest message: the reader wants to go back. */
  onLoadStart: () => void;
  /** The timeline. It keeps the reader's place when older rows come in above. */
  children: ReactNode;
}

/** Pages back through a conversation, which opens with its newest messages. */
export function ChatHistory({
  nextCursor,
  online,
  onLoadOlder,
  onLoadStart,
  children,
}: ChatHistoryProps) {
  const [isLoading, setLoading] = useState(false);
  const [failure, setFailure] = useState<string | null>(null);
  /** Set before the disabled button is drawn, which a second click may precede. */
  const isRunning = useRef(false);

  const load = async () => {
    if (isRunning.current) return;
    isRunning.current = true;
    onLoadStart();
    setFailure(null);
    setLoading(true);
    try {
      const outcome = await onLoadOlder();
      if (outcome === "superseded") {
        setFailure("Conversation updated while loading. Retry loading older messages.");
      }
    } catch {
      setFailure("Could not load older messages. Try again.");
    }
    isRunning.current = false;
    setLoading(false);
  };

  return (
    <>
      {/* Its height stays when the last page has come, or the rows below would jump. The browser must
          not hold the button in its place, but the rows. */}
      <div className="[overflow-anchor:none] flex min-h-14 flex-col items-center justify-center gap-1">
        {nextCursor && (
          <>
            <FailureLine>{failure}</FailureLine>
            <Button look="quiet" size="small" disabled={!online} busy={isLoading} onClick={load}>
              {label(isLoading, failure !== null)}
            </Button>
          </>
        )}
      </div>
      {children}
    </>
  );
}

function label(isLoading: boolean, hasFailed: boolean): string {
  if (isLoading) return "Loading older messages…";
  return hasFailed ? "Retry loading older messages" : "Load older messages";
}
