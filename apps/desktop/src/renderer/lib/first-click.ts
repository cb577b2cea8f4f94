import type { MouseEvent } from "react";

/**
 * For a button that comes to stand where another one was just pressed: the second half of a double
 * click is not meant for it.
 */
export const onFirstClick =
  (action: () => unknown) =>
  ({ detail: clicks }: MouseEvent): void => {
    if (clicks <= 1) action();
  };
