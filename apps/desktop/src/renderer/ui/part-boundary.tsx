import { CatchBoundary, type ErrorComponentProps } from "@tanstack/react-router";
import { RotateCw } from "lucide-react";
import type { ReactNode } from "react";
import { api } from "../lib/bridge.ts";
import { reportCaughtError } from "../lib/error-reports.ts";
import { IconButton } from "./icon-button.tsx";
import { ReadFailure } from "./read-state.tsx";

interface PartBoundaryProps {
  /** What is shown: once that changes, drawing it is tried again. */
  shows?: string | undefined;
  children: ReactNode;
}

/** A part that can't be drawn takes only its own place, and all around it goes on. */
export const PartBoundary = ({ shows, children }: PartBoundaryProps) => (
  <CatchBoundary
    getResetKey={() => shows}
    onCatch={(error) => reportCaughtError(error, api().reportError)}
    errorComponent={BrokenPart}
  >
    {children}
  </CatchBoundary>
);

/** A rail has no room for words. */
const BrokenPart = ({ reset }: ErrorComponentProps) => (
  <div className="@container w-full p-2">
    <div className="@max-[8rem]:hidden">
      <ReadFailure onRetry={reset}>This part stopped working.</ReadFailure>
    </div>
    <div className="@max-[8rem]:flex hidden justify-center">
      <IconButton label="This part stopped working. Try again" onClick={reset}>
        <RotateCw />
      </IconButton>
    </div>
  </div>
);
