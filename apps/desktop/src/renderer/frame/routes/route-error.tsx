import { type ErrorComponentProps, Link, useRouter, useRouterState } from "@tanstack/react-router";
import { useEffect } from "react";
import { reportCaughtError, shortReason } from "../../lib/error-reports.ts";
import { Button, buttonClass } from "../../ui/button.tsx";
import { BrokenScreen } from "../../ui/pixel-scenes.tsx";

/** Stands where a screen failed; everything around it goes on. */
export function RouteError({ error, reset }: ErrorComponentProps) {
  const router = useRouter();
  const path = useRouterState({ select: ({ location }) => location.pathname });

  useEffect(() => reportCaughtError(error), [error]);

  const tryAgain = () => {
    reset();
    router.invalidate().catch(() => {});
  };

  return (
    <div
      role="alert"
      className="m-auto flex max-w-md flex-col items-center gap-2 p-8 text-center text-body"
    >
      <BrokenScreen />
      <h1 className="mt-3 font-semibold text-title">This screen stopped working</h1>
      <p className="break-words text-ink-muted">Reason: {shortReason(error)}</p>
      <p className="text-ink-muted">Try again. The other screens still work.</p>
      <div className="mt-3 flex gap-2">
        <Button look="primary" onClick={tryAgain}>
          Try again
        </Button>
        {path !== "/chat" && (
          <Link to="/chat" search={{ agentId: "" }} className={buttonClass()}>
            Go to chat
          </Link>
        )}
      </div>
    </div>
  );
}
