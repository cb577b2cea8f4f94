import { Link } from "@tanstack/react-router";
import { buttonClass } from "../../ui/button.tsx";
import { EmptyState } from "../../ui/empty-state.tsx";

export function NotFound() {
  return (
    <EmptyState
      title="Nothing is here"
      action={
        <Link to="/chat" search={{ agentId: "" }} className={buttonClass()}>
          Go to chat
        </Link>
      }
    >
      This address leads to no screen.
    </EmptyState>
  );
}
