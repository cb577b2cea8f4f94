import { Server } from "lucide-react";
import { useEffect, useState } from "react";
import type { OtherHq } from "../../shared/hq.ts";
import { tellLateChange } from "../asking/late-changes.ts";
import { useKeptFresh } from "../asking/use-kept-fresh.ts";
import { useRead } from "../asking/use-read.ts";
import { useWrite } from "../asking/use-write.ts";
import { api } from "../lib/api.ts";
import { readStored, writeStored } from "../lib/page-storage.ts";
import { Banner } from "../ui/banner.tsx";
import { Button } from "../ui/button.tsx";
import { FailureLine } from "../ui/failure-line.tsx";

/** Of the HQs that were left, those that the user wants to go on. */
const KEPT_KEY = "orvanta.left-hqs-kept";

/** The HQs that work on here, with their routines, bots and keys, though another one is in use. */
function useRunningHqs() {
  const { value, refresh } = useRead(api.hqOthersRunning);
  useEffect(() => api.onHqSwitched(refresh), [refresh]);
  return { running: value, refresh };
}

function useStop({ id, name }: OtherHq) {
  const { busy, failure, run } = useWrite([name, "stopped"]);
  const stop = () => run(() => api.hqStopOther(id), tellLateChange);
  return { busy, failure, stop };
}

/** An HQ that is left works on unseen, so a banner tells of it. */
export function LeftHqBanners() {
  const { running, refresh } = useRunningHqs();
  const [kept, setKept] = useState(readKept);
  useEffect(() => writeStored(KEPT_KEY, kept), [kept]);
  useEffect(() => {
    // Once an HQ has stopped or is in use again, the next time it is left counts anew.
    if (running) setKept((ids) => ids.filter((id) => running.some((hq) => hq.id === id)));
  }, [running]);
  return running
    ?.filter(({ id }) => !kept.includes(id))
    .map((hq) => (
      <LeftHqBanner
        key={hq.id}
        hq={hq}
        onKeep={() => setKept((ids) => [...ids, hq.id])}
        refresh={refresh}
      />
    ));
}

function LeftHqBanner(props: { hq: OtherHq; onKeep: () => void; refresh: () => unknown }) {
  const { hq, onKeep, refresh } = props;
  const { busy, failure, stop } = useStop(hq);
  useKeptFresh(refresh);
  return (
    <Banner
      icon={<Server />}
      action={
        <>
          <Button size="small" busy={busy} onClick={stop}>
            Stop it
          </Button>
          <Button size="small" disabled={busy} onClick={onKeep}>
            Keep it running
          </Button>
        </>
      }
    >
      The HQ “{hq.name}” is still running in the background, with its routines and messaging apps,
      until you stop it or this computer restarts. Running tasks stop then.
      {failure !== null && ` ${failure}`}
    </Banner>
  );
}

/** All of them for the settings, also those that the user wants to go on. */
export function RunningHqList() {
  const { running, refresh } = useRunningHqs();
  useKeptFresh(refresh);
  if (!running?.length) return null;
  return (
    <ul aria-label="Also running on this computer" className="flex flex-col gap-2">
      {running.map((hq) => (
        <RunningHq key={hq.id} hq={hq} />
      ))}
    </ul>
  );
}

function RunningHq({ hq }: { hq: OtherHq }) {
  const { busy, failure, stop } = useStop(hq);
  return (
    <li className="flex flex-col gap-1">
      <div className="flex flex-wrap items-center justify-between gap-x-4 gap-y-2">
        <p className="wrap-anywhere min-w-0 grow basis-40 text-ink-muted">
          <span className="text-ink">{hq.name}</span> also runs on this computer, with its routines
          and messaging apps, until you stop it or the computer restarts. Running tasks stop then.
        </p>
        <Button size="small" busy={busy} onClick={stop}>
          Stop it
        </Button>
      </div>
      <FailureLine>{failure}</FailureLine>
    </li>
  );
}

function readKept(): readonly string[] {
  const stored = readStored(KEPT_KEY);
  return Array.isArray(stored) ? stored.filter((id) => typeof id === "string") : [];
}
