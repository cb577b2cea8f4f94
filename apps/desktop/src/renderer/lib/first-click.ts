import type { MouseEvent } from "react";
import { isSlidUnder, pressMovedAway } from "./stray-presses.ts";

/**
 * For a button whose work moves another row under the pointer, or changes what it stands for: the
 * second click of a double click would act on something that the user never chose.
 */
export const onFirstClick =
  (act: () => unknown) =>
  ({ detail: clicks }: Pick<MouseEvent, "detail">): void => {
    if (clicks < 2) act();
  };

/**
 * For cards that grow as they are read and go when they are settled elsewhere: a button that takes
 * another one's place under the pointer, like "Send" that of "Resume", isn't the one that is meant.
 * Nor is the next row of a list that has just got another order.
 */
export const onAimedClick =
  (act: () => unknown) =>
  (click: Pick<MouseEvent, "detail" | "timeStamp" | "currentTarget">): void =>
    onFirstClick(() => (isSlidUnder(click) ? pressMovedAway(click) : act()))(click);
