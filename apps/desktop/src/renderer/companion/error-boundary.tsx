import { Component, type ReactNode } from "react";

/** There is no room for an excuse in 120 pixels: what fails leaves its place empty. */
export class CompanionErrorBoundary extends Component<{ children: ReactNode }> {
  override state = { failed: false };

  static getDerivedStateFromError() {
    return { failed: true };
  }

  override render() {
    return this.state.failed ? null : this.props.children;
  }
}
