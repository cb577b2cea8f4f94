import type { ReactNode } from "react";
import { useHqReturn } from "../asking/hq-return.ts";
import { Button } from "./button.tsx";
import { cx } from "./cx.ts";
import { NoticeBox, type Tone } from "./notice.tsx";
import { Spinner } from "./spinner.tsx";

/** Stands where something hasn't been read yet. A short wait goes by unseen, unless `atOnce`. */
export function Reading({ children, atOnce }: { children: ReactNode; atOnce?: boolean }) {
  return (
    <p
      role="status"
      className={cx("flex items-center gap-2 text-ink-muted", !atOnce && "animate-appear-late")}
    >
      <Spinner />
      {children}
    </p>
  );
}

/** Where the user has pressed a retry, until they do something else. */
let triedIn: Element | null | undefined;
const forgetTry = () => {
  triedIn = null;
};
const placeOf = (retry: Element) => retry.closest("[role=alert]")?.parentElement;

function noteTry(retry: Element): void {
  triedIn = placeOf(retry);
  document.addEventListener("keydown", forgetTry, { capture: true, once: true });
  document.addEventListener("pointerdown", forgetTry, { capture: true, once: true });
}

/**
 * While it is tried again a failure is away, and its neighbour has the focus. Should it come back, the
 * next Enter is meant for it too, and not for a "Remove" beside it.
 */
function takeFocusBack(retry: HTMLElement | null): void {
  if (retry && triedIn && placeOf(retry) === triedIn) retry.focus({ preventScroll: true });
}

/**
 * Stands where something could not be read, which is not the same as nothing being there. Once the HQ
 * is back it tries again by itself: what it says may no longer be true.
 */
export function ReadFailure({
  children,
  retryLabel = "Try again",
  onRetry,
  isTrying = false,
  tone = "bad",
}: {
  children: ReactNode;
  retryLabel?: string;
  onRetry: () => void;
  isTrying?: boolean;
  /** Beside what was read before it is no alarm. */
  tone?: Tone;
}) {
  useHqReturn(true, onRetry);
  const retry = (
    <Button
      ref={takeFocusBack}
      size="small"
      disabled={isTrying}
      onClick={({ currentTarget }) => {
        noteTry(currentTarget);
        onRetry();
      }}
    >
      {retryLabel}
    </Button>
  );
  return (
    <NoticeBox tone={tone} role={tone === "bad" ? "alert" : "status"} action={retry}>
      {children}
    </NoticeBox>
  );
}
