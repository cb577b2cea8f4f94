import { useLayoutEffect } from "react";
import { track } from "../lib/usage.ts";
import type { SetupEvent } from "./setup-steps.ts";

/** Phones can't be added yet, so everybody goes past this step, before it is ever seen. */
export function PhoneStep({ onEvent }: { onEvent: (event: SetupEvent) => void }) {
  useLayoutEffect(() => {
    track("setup_step", { step: "phone", result: "skipped" });
    onEvent({ type: "phone-skipped" });
  }, [onEvent]);
  return null;
}
