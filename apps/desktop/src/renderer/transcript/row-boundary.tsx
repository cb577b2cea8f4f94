import { Component, type ReactNode } from "react";
import { api } from "../lib/bridge.ts";
import { reportCaughtError } from "../lib/error-reports.ts";

interface RowBoundaryProps {
  /** What the row is drawn from: once that changes, drawing it is tried again. */
  shows: unknown;
  children: ReactNode;
}

interface RowBoundaryState {
  shows: unknown;
  hasFailed: boolean;
}

/** A transcript is drawn from what agents and their tools wrote: a row that fails takes only itself. */
export class RowBoundary extends Component<RowBoundaryProps, RowBoundaryState> {
  override state = { shows: this.props.shows, hasFailed: false };

  static getDerivedStateFromProps({ shows }: RowBoundaryProps, state: RowBoundaryState) {
    return shows === state.shows ? null : { shows, hasFailed: false };
  }

  static getDerivedStateFromError() {
    return { hasFailed: true };
  }

  override componentDidCatch(error: unknown) {
    reportCaughtError(error, api().reportError);
  }

  override render() {
    if (!this.state.hasFailed) return this.props.children;
    return (
      <p className="w-fit rounded-control px-2.5 py-1 text-ink-faint text-small ring-1 ring-line ring-inset">
        This part of the chat can't be shown.
      </p>
    );
  }
}
