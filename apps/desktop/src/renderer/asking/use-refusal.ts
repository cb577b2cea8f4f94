import { useEffect, useRef, useState } from "react";
import { useUndoToastStore } from "../lib/undo-toast-store.ts";
import { useHqReturn } from "./hq-return.ts";
import { isAnswerLost, isHqAway } from "./ipc-error.ts";
import { untilKnown } from "./outcome-unknown.ts";
import { useIsShown } from "./use-is-shown.ts";

/** What was to change, and what was to be done to it: "The routine", "saved". Or only the first. */
export type Wish = string | readonly [thing: string, done: string];

/**
 * Why a change failed, for the place where it was asked for. Users who have left that place meanwhile
 * would take the change for made, so a toast tells them of the `wish`.
 */
export function useRefusal(wish: Wish) {
  const what = toldWith("could not be", wish);
  /** While nobody knows what became of a change, a toast doesn't call it failed. */
  const unsure = toldWith("may not have been", wish);
  const [refusal, setRefusal] = useState<string | null>(null);
  const [isOfAbsence, setOfAbsence] = useState(false);
  useHqReturn(isOfAbsence, () => say(null));
  const sayIfLeft = useToastIfLeft();
  /** `reason` is for the toast, where the text repeats what `what` says. */
  const say = (text: string | null, reason: string | null = text, error?: unknown): void => {
    setRefusal(text);
    setOfAbsence(isHqAway(error));
    if (text === null) takeBackToast(what);
    sayIfLeft(reason && `${isAnswerLost(error) ? unsure : what}: ${reason}`, what);
  };
  /** Says what becomes of a change, and answers whether it was made. */
  async function follow(
    change: Promise<unknown>,
    textOf: (error: unknown) => string,
    reasonOf = textOf,
  ): Promise<boolean> {
    say(null);
    try {
      await untilKnown(change, (reason) => {
        setRefusal(reason);
        sayIfLeft(`${unsure}: ${reason}`, what);
      });
      say(null);
      return true;
    } catch (error) {
      say(textOf(error), reasonOf(error), error);
      return false;
    }
  }
  return [refusal, say, follow] as const;
}

/** A place that goes sooner after saying something was being left already: nobody has read it. */
const GLIMPSE_MS = 1000;

/** The toast alone, for a place whose store says the refusal. */
export function useToastIfLeft(): (text: string | null, what?: string) => void {
  const isShown = useIsShown();
  const said = useRef<{ toast: () => void; at: number }>(null);
  useEffect(
    () => () => {
      if (said.current && performance.now() - said.current.at < GLIMPSE_MS) said.current.toast();
    },
    [],
  );
  return (text, what) => {
    if (isShown()) said.current = { toast: () => toast(text, what), at: performance.now() };
    else toast(text, what);
  };
}

const toldWith = (verb: string, wish: Wish): string =>
  typeof wish === "string" ? wish : `${wish[0]} ${verb} ${wish[1]}`;

/** The last that was told here: others have toasts of their own. */
let told: { readonly id: number; readonly what: string | undefined } | undefined;

/** What is tried again, or has been done after all, isn't a failure any more. */
function takeBackToast(what: string): void {
  if (told?.what === what) useUndoToastStore.getState().dismiss(told.id);
}

function toast(text: string | null, what?: string): void {
  if (text) told = { id: useUndoToastStore.getState().show(text), what };
}
