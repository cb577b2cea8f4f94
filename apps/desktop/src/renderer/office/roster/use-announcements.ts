import { useEffect, useRef, useState } from "react";
import type { CharacterModel, OfficeModel } from "../model/model.ts";
import { beaconAnnouncement } from "../model/wording.ts";

const ANNOUNCE_MIN_MS = 1000;

interface Announcement {
  readonly text: string;
  /** Tells two announcements of the same text apart. */
  readonly number: number;
}

/** Who newly needs the user or has newly failed, one at a time and with time to say it. */
export function useAnnouncements(model: OfficeModel): Announcement | null {
  const [current, setCurrent] = useState<Announcement | null>(null);
  const previous = useRef(model);
  const queue = useRef<string[]>([]);
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined);

  useEffect(() => {
    const drain = () => {
      const text = queue.current.shift();
      timer.current = text === undefined ? undefined : setTimeout(drain, ANNOUNCE_MIN_MS);
      if (text !== undefined) setCurrent((last) => ({ text, number: (last?.number ?? 0) + 1 }));
    };
    queue.current.push(...newBeacons(previous.current, model));
    previous.current = model;
    if (timer.current === undefined) drain();
  }, [model]);

  useEffect(() => () => clearTimeout(timer.current), []);

  return current;
}

function newBeacons(before: OfficeModel, { characters }: OfficeModel): string[] {
  // What returns with the HQ is no news.
  if (before.connection === "disconnected") return [];
  const known = new Set(before.characters.filter((one) => one.beacon).map((one) => one.agentId));
  const isNews = ({ agentId, beacon, state }: CharacterModel) =>
    // Nor is a need that was there before the first list of them.
    beacon && !known.has(agentId) && (before.areNeedsRead || !state.needsKind);
  return characters.filter(isNews).map(beaconAnnouncement);
}
