import type { MouseEvent } from "react";

/**
 * For a button whose work moves another row under the pointer, or changes what it stands for: the
 * second click of a double click would act on something that the user never chose.
 */
export const onFirstClick =
  (act: () => unknown) =>
  ({ detail: clicks }: MouseEvent): void => {
    if (clicks < 2) act();
  };
