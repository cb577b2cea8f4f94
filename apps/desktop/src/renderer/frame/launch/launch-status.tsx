/*
 * Fills the window with a spinner during the launch. With `waiting` it also says so and offers a
 * hint and a way to quit; until then the status is empty.
 */
import { QuitButton, WAITING, WaitingHint } from "../../connection/waiting.tsx";
import { Spinner } from "../../ui/spinner.tsx";

export function LaunchStatus({ waiting = false }: { waiting?: boolean }) {
  return (
    <main className="flex h-full flex-col items-center justify-center gap-3 p-8 text-center text-ink-muted">
      <Spinner className="size-6" />
      <p role="status">{waiting && WAITING}</p>
      {waiting && (
        <>
          <WaitingHint />
          <QuitButton />
        </>
      )}
    </main>
  );
}
