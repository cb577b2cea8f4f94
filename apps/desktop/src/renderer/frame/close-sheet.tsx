import { useEffect, useState } from "react";
import { api } from "../lib/bridge.ts";
import { prefersReducedMotion } from "../lib/reduced-motion.ts";
import { OrvantaMark } from "../ui/brand-mark.tsx";
import { Button } from "../ui/button.tsx";
import { Checkbox } from "../ui/checkbox.tsx";
import { Dialog } from "../ui/dialog.tsx";
import { HqAtNight } from "../ui/pixel-scenes.tsx";

/** The length of the animation "window-leaving". */
const LEAVE_MS = 650;

/** Tells, when the window is about to close, that the HQ stays on without it, or that it is being stopped. */
export function CloseSheet() {
  const [open, setOpen] = useState(false);
  const [remember, setRemember] = useState(false);
  const [leaving, setLeaving] = useState(false);
  const [quitting, setQuitting] = useState(false);
  const [stopping, setStopping] = useState(false);
  const busy = leaving || quitting || stopping;

  useEffect(() => {
    const stops = [
      api().onCloseRequested((until) => {
        // Whoever opens the window again must not find a question that nobody asks any more.
        if (Date.now() > until) return;
        api().appCloseAck();
        setOpen(true);
      }),
      api().onHqStopping(() => setStopping(true)),
    ];
    return () => {
      for (const stop of stops) stop();
    };
  }, []);

  useLeave(leaving, () => {
    setLeaving(false);
    setOpen(false);
  });

  const leave = () => {
    if (remember) {
      api()
        .appSetCloseSheetSeen(true)
        .catch((error) => console.warn("Could not save the close sheet preference", error));
    }
    setLeaving(true);
  };

  const quit = async () => {
    setQuitting(true);
    await api()
      .appQuitWithHq({ remember })
      .catch((error) => console.warn("Could not quit the HQ", error));
    // Still here: the user changed their mind, or the HQ did not stop.
    setQuitting(false);
    setStopping(false);
    setOpen(false);
  };

  return (
    <Dialog
      open={open || stopping}
      onOpenChange={() => !busy && setOpen(false)}
      art={
        <div className="flex items-end justify-between gap-4">
          <OrvantaMark size={56} />
          <div>
            <HqAtNight scale={4} />
          </div>
        </div>
      }
      title={stopping ? <span role="status">Stopping the HQ…</span> : "Your HQ keeps running"}
      description={
        stopping
          ? "orvanta quits as soon as it has stopped."
          : "When you close this window, orvanta HQ stays on in the menu bar. Your phone and web browser keep access to your crewlet. Quitting orvanta stops it."
      }
    >
      {!stopping && (
        <>
          <div className="flex flex-col gap-2">
            <Button look="primary" size="large" disabled={busy} onClick={leave}>
              Close the window, keep the HQ running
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

/** Lets the window's content fade away, then hides the window to the tray. */
function useLeave(leaving: boolean, done: () => void) {
  // biome-ignore lint/correctness/useExhaustiveDependencies: it runs once for each leave
  useEffect(() => {
    if (!leaving) return;
    const { classList } = document.documentElement;
    const still = prefersReducedMotion();
    if (!still) classList.add("window-leaving");
    const timer = setTimeout(
      () =>
        api()
          .appHideToTray()
          .catch((error) => console.warn("Could not hide the window to the tray", error))
          .then(done),
      still ? 0 : LEAVE_MS,
    );
    return () => {
      clearTimeout(timer);
      classList.remove("window-leaving");
    };
  }, [leaving]);
}
