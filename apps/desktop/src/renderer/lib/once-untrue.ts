import { useEffect, useEffectEvent, useState } from "react";
import { saysHqIsAway } from "../../shared/hq-away.ts";
import { api } from "./bridge.ts";
import { whileSeen } from "./while-seen.ts";

/** Also the time in which anybody can read a sentence whose reason is soon over. */
const LOOK_EVERY_MS = 4000;

/**
 * A sentence about a failure goes with its reason: `forget` is called once `isTrue` denies that. The
 * answer ends the looking.
 */
export function onceUntrue(
  isTrue: () => boolean | Promise<boolean>,
  forget: () => void,
): () => void {
  let isWatched = true;
  const end = () => {
    isWatched = false;
    stop();
  };
  const stop = whileSeen(async () => {
    if ((await isTrue()) || !isWatched) return;
    end();
    forget();
  }, LOOK_EVERY_MS);
  return end;
}

/** Does something once the HQ is back, if a sentence gives as its reason that it is away. */
export function useOnceHqIsBack(sentence: unknown, run: () => void): void {
  const onBack = useEffectEvent(run);
  useEffect(() => {
    if (typeof sentence === "string" && saysHqIsAway(sentence))
      return onceUntrue(isHqAway, () => onBack());
  }, [sentence]);
}

/** What a place shows of a failure: nothing more once the HQ is back that it says is away. */
export function useWhileTrue<Sentence>(sentence: Sentence): Sentence | null {
  const [untrue, setUntrue] = useState<Sentence | null>(null);
  useOnceHqIsBack(sentence, () => setUntrue(sentence));
  // The same may be said again, of another absence.
  if (untrue !== null && untrue !== sentence) setUntrue(null);
  return sentence === untrue ? null : sentence;
}

const isHqAway = (): Promise<boolean> =>
  api()
    .gatewayConnectionGet()
    .then(
      ({ health }) => health !== "healthy",
      () => true,
    );
