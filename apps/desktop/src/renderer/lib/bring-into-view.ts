/** As a `ref`: what has just appeared may lie below the part that can be seen. */
export const bringIntoView = (element: HTMLElement | null): void =>
  element?.scrollIntoView({ block: "nearest" });
