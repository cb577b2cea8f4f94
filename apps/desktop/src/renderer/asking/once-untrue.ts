import { isValidElement, type ReactNode, useEffect, useEffectEvent, useState } from "react";
import { api } from "../lib/bridge.ts";
import { saysHqIsAway } from "./ipc-error.ts";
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
export function useOnceHqIsBack(sentence: string | null, run: () => void): void {
  const onBack = useEffectEvent(run);
  useEffect(() => {
    if (sentence && saysHqIsAway(sentence)) return onceUntrue(isHqAway, () => onBack());
  }, [sentence]);
}

/**
 * Whether a place still says why something failed: no longer once the HQ is back that it says is away.
 * A sentence that outlasts the place would return with it: `forget` takes it back where it is kept.
 */
export function useWhileTrue(sentence: ReactNode, forget?: () => void): boolean {
  const text = textOf(sentence);
  const [untrue, setUntrue] = useState<string | null>(null);
  useOnceHqIsBack(text, forget ?? (() => setUntrue(text)));
  // The same may be said again, of another absence.
  if (untrue !== null && untrue !== text) setUntrue(null);
  return Boolean(sentence) && untrue !== text;
}

function textOf(node: ReactNode): string {
  if (Array.isArray(node)) return node.map(textOf).join("");
  if (isValidElement<{ children?: ReactNode }>(node)) return textOf(node.props.children);
  return typeof node === "string" ? node : "";
}

const isHqAway = (): Promise<boolean> =>
  api()
    .gatewayConnectionGet()
    .then(
      ({ health }) => health !== "healthy",
      () => true,
    );
