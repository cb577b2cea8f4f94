import { useNavigate } from "@tanstack/react-router";
import { useCallback } from "react";
import { AccountGate } from "./sign-in/account-gate.tsx";

/** Where the account service's SDK sends a user who has to sign in again. */
export function AccountRoute() {
  const navigate = useNavigate();
  const openApp = useCallback(() => {
    navigate({ to: "/" });
  }, [navigate]);
  return (
    <div className="flex h-full flex-col overflow-y-auto p-8">
      <AccountGate onSignedIn={openApp} />
    </div>
  );
}
