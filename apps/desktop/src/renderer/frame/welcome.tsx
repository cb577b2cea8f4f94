import { useEffect, useState } from "react";
import { api } from "../lib/bridge.ts";
import { BrandMark } from "../ui/brand-mark.tsx";
import { StatusDot } from "../ui/status-dot.tsx";

type State = { readonly version: string } | "starting" | "failed";

export function Welcome() {
  const [state, setState] = useState<State>("starting");
  useEffect(() => {
    api()
      .getVersion()
      .then((version) => setState({ version }))
      .catch(() => setState("failed"));
  }, []);

  return (
    <main className="flex h-full flex-col items-center justify-center gap-6">
      <BrandMark scale={8} />
      <h1 className="font-pixel text-display">orvanta</h1>
      <p className="flex items-center gap-2 text-ink-muted">
        {state === "starting" && <StatusDot tone="warn" label="Starting" pulsing />}
        {state === "failed" && <StatusDot tone="bad" label="Failed" />}
        {typeof state === "object" && <StatusDot tone="good" label="Running" />}
        {typeof state === "object" ? `Version ${state.version}` : stateText[state]}
      </p>
    </main>
  );
}

const stateText = { starting: "Starting…", failed: "The application does not answer." };
