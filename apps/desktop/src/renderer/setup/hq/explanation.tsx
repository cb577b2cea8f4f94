import type { ReactNode } from "react";
import { Button } from "../../ui/button.tsx";
import { Screen, ScreenHeading } from "../../ui/screen.tsx";

interface ExplanationProps {
  readonly title: string;
  readonly children: ReactNode;
  readonly action: string;
  readonly onStart: () => void;
}

/** Says what comes next, and waits for the user. */
export function Explanation({ title, children, action, onStart }: ExplanationProps) {
  return (
    <Screen>
      <ScreenHeading title={title} />
      <div className="flex flex-col gap-3 text-pretty text-center text-body text-ink-muted">
        {children}
      </div>
      <Button autoFocus look="primary" size="large" onClick={onStart}>
        {action}
      </Button>
    </Screen>
  );
}
