import { Link } from "@tanstack/react-router";
import { Compass } from "lucide-react";
import { buttonClass } from "../../ui/button.tsx";
import { EmptyState } from "../../ui/empty-state.tsx";

export function NotFound() {
  return (
    <EmptyState
      icon={Compass}
      title="Nothing is here"
      action={
        <Link to="/chat" search={{ agentId: "" }} className={buttonClass()}>
          Go to chat
        </Link>
      }
    >
      There is no screen at this address.
    </EmptyState>
  );
}
