import type { ReactNode } from "react";
import { focusIfLost } from "../hands/use-focus-after.ts";
import { cx } from "./cx.ts";
import { Reading } from "./read-state.tsx";

/**
 * One of several screens that follow each other, in the middle of the flex column that holds it. All
 * begin at the same height, so that a message which appears moves nothing above it.
 */
export function Screen({ wide = false, children }: { wide?: boolean; children: ReactNode }) {
  return (
    <div
      className={cx(
        "m-auto flex min-h-112 w-full flex-col gap-4 roomy:min-h-125 roomy:gap-6",
        !wide && "max-w-105",
      )}
    >
      {children}
    </div>
  );
}

/**
 * What the screen asks for, and what one needs to know to answer. What led to it has gone with the last
 * one: the keyboard goes on from here, and a screen reader says where one is.
 */
export function ScreenHeading({
  title,
  titleAs: Title = "h1",
  children,
}: {
  title: string;
  titleAs?: "h1" | "h2" | "h3";
  children?: ReactNode;
}) {
  return (
    <header className="flex flex-col gap-2 text-center">
      <Title
        key={title}
        ref={focusIfLost}
        tabIndex={-1}
        className="text-balance font-semibold text-heading outline-none"
      >
        {title}
      </Title>
      {children && <p className="text-pretty text-body text-ink-muted">{children}</p>}
    </header>
  );
}

/** Takes the place of what is still being found out. */
export const Waiting = ({ children }: { children: ReactNode }) => (
  <div className="m-auto text-body">
    <Reading>{children}</Reading>
  </div>
);
