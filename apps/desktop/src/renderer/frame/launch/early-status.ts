import type { SetupStatus } from "../../../shared/setup.ts";
import { api } from "../../lib/api.ts";

let early: { readonly answer: Promise<SetupStatus>; readonly stop: () => void } | undefined;

/** Lets the main process look for the HQ while the page still reads its scripts. */
export function askSetupStatusEarly(): void {
  // Nobody else listens yet, and after a change the answer may be out of date.
  const stop = api.onSetupChanged(takeEarly);
  const answer = api.setupStatus();
  // Its failure is heard of by `readSetupStatus`, which hands the answer on.
  answer.catch(() => {});
  early = { answer, stop };
}

/** Begins, as soon as there is an HQ to work with, what need not wait until the page is drawn. */
export function onceReadyEarly(begin: () => void): void {
  early?.answer.then(
    ({ state }) => state === "ready" && begin(),
    () => {},
  );
}

/** The early answer serves the first who asks. */
export const readSetupStatus = (): Promise<SetupStatus> => takeEarly() ?? api.setupStatus();

function takeEarly(): Promise<SetupStatus> | undefined {
  const taken = early;
  early = undefined;
  taken?.stop();
  return taken?.answer;
}
