import type { ReactNode } from "react";
import { ScreenHeading } from "./screen.tsx";

interface FinishInBrowserProps {
  titleAs?: "h1" | "h2" | "h3";
  /** What to do there, or what went wrong. */
  text: ReactNode;
  /** Large buttons from the likeliest down to "Cancel", after a field if there is one. */
  children: ReactNode;
}

/**
 * What the application shows while a sign-in goes on in the user's browser. By its mark a dialog around
 * it knows that only a button or Escape may close it.
 */
export function FinishInBrowser({ titleAs, text, children }: FinishInBrowserProps) {
  return (
    <div data-awaits-browser className="mx-auto flex w-full max-w-105 flex-col gap-4 roomy:gap-6">
      <ScreenHeading title="Finish in your browser" titleAs={titleAs}>
        {text}
      </ScreenHeading>
      <div className="flex flex-col gap-2">{children}</div>
    </div>
  );
}
