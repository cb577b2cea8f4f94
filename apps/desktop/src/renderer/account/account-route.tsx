import { useNavigate } from "@tanstack/react-router";
import { useCallback, useRef } from "react";
import { useScreenFocus } from "../hands/use-screen-focus.ts";
import { AccountGate } from "./sign-in/account-gate.tsx";

/** Where the account service's SDK sends a user who has to sign in again. */
export function AccountRoute() {
  const frame = useRef<HTMLDivElement>(null);
  useScreenFocus(frame);
  const navigate = useNavigate();
  const openApp = useCallback(() => {
    navigate({ to: "/" });
  }, [navigate]);
  return (
    <div ref={frame} className="flex h-full flex-col overflow-y-auto p-8">
      <AccountGate onSignedIn={openApp} />
    </div>
  );
}
