/*
 * Asks what should happen when the window is about to close, and carries the answer out. A close
 * request from the main process opens the sheet and brings the one way to leave that it offers
 * beside a full quit. A single `step` drives the rest: from "asking" the buttons lead to
 * "leaving", where a hook fades the window and then hides or quits it, or to "quitting", and both
 * fall back to "closed" if the page is still there. "stopping" is pushed by the main process and
 * may follow on any step.
 */
import { useEffect, useState } from "react";
import type { Leaving } from "../../shared/app.ts";
import { api } from "../lib/api.ts";
import { prefersReducedMotion } from "../lib/reduced-motion.ts";
import { OrvantaMark } from "../ui/brand-mark.tsx";
import { Button } from "../ui/button.tsx";
import { Checkbox } from "../ui/checkbox.tsx";
import { Dialog } from "../ui/dialog.tsx";
import { HqAtNight } from "../ui/pixel-scenes.tsx";

/** The length of the animation "window-leaving". */
const LEAVE_MS = 650;

/**
 * Only "quit" is carried out differently in the end: "hide" and "minimise" both call
 * `appHideToTray`, and differ here in their words alone.
 */
const WAYS: Readonly<Record<Leaving, { readonly effect: string; readonly label: string }>> = {
  hide: {
    effect:
      "When you close this window, orvanta HQ stays on in the menu bar. Your phone and web browser keep access to your crewlet. Quitting orvanta there stops it.",
    label: "Close the window, keep the HQ running",
  },
  minimise: {
    effect:
      "This desktop has no menu bar icon for orvanta, so the window is minimised instead. orvanta HQ stays on, and your phone and web browser keep access to your crewlet.",
    label: "Minimise the window, keep the HQ running",
  },
  quit: {
    effect:
      "orvanta HQ keeps running after you quit: your phone and web browser keep access to your crewlet. To stop it as well, choose “Quit and stop HQ…”.",
    label: "Quit, keep the HQ running",
  },
};

type Step = "closed" | "asking" | "leaving" | "quitting" | "stopping";

/** Tells, when the window is about to close, that the HQ stays on without it, or that it is being stopped. */
export function CloseSheet() {
  const [step, setStep] = useState<Step>("closed");
  const [way, setWay] = useState<Leaving>("hide");
  const [remember, setRemember] = useState(false);
  // While this holds, the buttons are off and the dialog ignores attempts to dismiss it, so a
  // leave or a quit that has begun can't be started twice.
  const busy = step !== "closed" && step !== "asking";
  const stopping = step === "stopping";

  useEffect(() => {
    const stops = [
      api.onCloseRequested((until, leaving) => {
        // By then the window has closed without an answer. The question would stand there at its next opening.
        if (Date.now() > until) return;
        // Sent for each request that is still in time, also when the sheet is already open.
        api.appCloseAck();
        setWay(leaving);
        // A repeated request must not throw a sheet that is leaving, quitting or stopping back to
        // the question.
        setStep((now) => (now === "closed" ? "asking" : now));
      }),
      api.onHqStopping(() => setStep("stopping")),
    ];
    return () => {
      for (const stop of stops) stop();
    };
  }, []);

  // Outside of "leaving" the hook gets `false` and rests. The check of `now` matters when the HQ
  // began to stop in the meantime: "stopping" must not be overwritten with "closed".
  useLeave(step === "leaving" && way, () => setStep((now) => (now === "leaving" ? "closed" : now)));

  const leave = () => {
    // Not awaited: a preference that could not be saved doesn't hold up the leave.
    if (remember) {
      api
        .appSetCloseSheetSeen(true)
        .catch((error) => console.warn("Could not save the close sheet preference", error));
    }
    setStep("leaving");
  };

  const quit = async () => {
    setStep("quitting");
    await api
      .appQuitWithHq({ remember })
      .catch((error) => console.warn("Could not quit the HQ", error));
    // Still here: the user changed their mind, or the HQ did not stop.
    setStep("closed");
  };

  return (
    <Dialog
      open={step !== "closed"}
      onOpenChange={() => !busy && setStep("closed")}
      art={
        <div className="flex items-end justify-between gap-4">
          <OrvantaMark size={56} />
          <div>
            <HqAtNight scale={4} />
          </div>
        </div>
      }
      title={stopping ? <span role="status">Stopping the HQ…</span> : "Your HQ keeps running"}
      description={stopping ? "orvanta quits as soon as it has stopped." : WAYS[way].effect}
    >
      {!stopping && (
        <>
          <div className="flex flex-col gap-2">
            <Button look="primary" size="large" disabled={busy} onClick={leave}>
              {WAYS[way].label}
            </Button>
            <Button size="large" disabled={busy} onClick={quit}>
              Quit and stop HQ…
            </Button>
          </div>
          <Checkbox checked={remember} disabled={busy} onChange={setRemember}>
            Do not show this again
          </Checkbox>
        </>
      )}
    </Dialog>
  );
}

/** Lets the window's content fade away, then hides the window or quits. */
function useLeave(way: Leaving | false, done: () => void) {
  // biome-ignore lint/correctness/useExhaustiveDependencies: it runs once for each leave
  useEffect(() => {
    if (!way) return;
    const { classList } = document.documentElement;
    // With reduced motion there is no class and the delay is 0, but the way still leads through
    // the timer, so the cleanup can call it off.
    const still = prefersReducedMotion();
    if (!still) classList.add("window-leaving");
    // The failure is caught before `done`, which therefore runs either way; otherwise the sheet
    // would be stuck in "leaving" with its buttons off.
    const timer = setTimeout(
      () =>
        (way === "quit" ? api.appQuit() : api.appHideToTray())
          .catch((error) => console.warn("Could not leave the window", error))
          .then(done),
      still ? 0 : LEAVE_MS,
    );
    // If the HQ begins to stop 300 ms into the fade, the step changes, the timer is cleared and
    // the window stays to say so. Left in place, the class would keep the content faded when the
    // window is shown again.
    return () => {
      clearTimeout(timer);
      classList.remove("window-leaving");
    };
  }, [way]);
}
