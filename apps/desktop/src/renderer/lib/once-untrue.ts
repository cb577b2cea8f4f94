import { useEffect, useState } from "react";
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

/**
 * What a place shows of a failure: nothing once it says that the HQ is away, and the HQ is back. Any
 * other reason stays until whoever gave it takes it back.
 */
export function useWhileTrue<Sentence>(sentence: Sentence): Sentence | null {
  const [untrue, setUntrue] = useState<Sentence | null>(null);
  useEffect(() => {
    setUntrue(null);
    if (typeof sentence === "string" && saysHqIsAway(sentence))
      return onceUntrue(isHqAway, () => setUntrue(sentence));
  }, [sentence]);
  return sentence === untrue ? null : sentence;
}

const isHqAway = (): Promise<boolean> =>
  api()
    .gatewayConnectionGet()
    .then(
      ({ health }) => health !== "healthy",
      () => true,
    );
