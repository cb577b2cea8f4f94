import { api } from "../lib/api.ts";
import { Button } from "../ui/button.tsx";

export const WAITING = "Waiting for macOS secure storage";

export function WaitingHint() {
  return <p className="text-ink-muted">orvanta tries again by itself.</p>;
}

export function QuitButton() {
  const quit = () => {
    api.appQuit().catch((error) => console.warn("Could not quit", error));
  };
  return (
    <Button look="quiet" onClick={quit}>
      Quit
    </Button>
  );
}
