import { RotateCw } from "lucide-react";
import { Component, type ReactNode } from "react";
import { reportCaughtError } from "../lib/error-reports.ts";
import { IconButton } from "./icon-button.tsx";
import { ReadFailure } from "./read-state.tsx";

interface BoundaryProps {
  /** What the part is drawn from: once that changes, drawing it is tried again. */
  shows?: unknown;
  /** Stands in its place if that fails. */
  instead: (retry: () => void) => ReactNode;
  children: ReactNode;
}

/** A part that can't be drawn takes only its own place, and all around it goes on. */
export class Boundary extends Component<BoundaryProps> {
  override state = { shows: this.props.shows, hasFailed: false };

  static getDerivedStateFromProps({ shows }: BoundaryProps, state: { shows: unknown }) {
    return shows === state.shows ? null : { shows, hasFailed: false };
  }

  static getDerivedStateFromError() {
    return { hasFailed: true };
  }

  override componentDidCatch(error: unknown) {
    reportCaughtError(error);
  }

  override render() {
    const { instead, children } = this.props;
    return this.state.hasFailed ? instead(() => this.setState({ hasFailed: false })) : children;
  }
}

/** For a part of a screen. */
export const PartBoundary = (props: Omit<BoundaryProps, "instead">) => (
  <Boundary {...props} instead={brokenPart} />
);

/** A rail has no room for words. */
const brokenPart = (retry: () => void) => (
  <div className="@container w-full p-2">
    <div className="@max-[8rem]:hidden">
      <ReadFailure onRetry={retry}>This part stopped working.</ReadFailure>
    </div>
    <div className="@max-[8rem]:flex hidden justify-center">
      <IconButton label="This part stopped working. Try again" onClick={retry}>
        <RotateCw />
      </IconButton>
    </div>
  </div>
);
