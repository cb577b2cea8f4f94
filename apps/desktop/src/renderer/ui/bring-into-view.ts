/** As a `ref`: what has just appeared may lie below the part that can be seen. */
export const bringIntoView = (element: HTMLElement | null): void =>
  element?.scrollIntoView({ block: "nearest" });

/** The same for what had to be read first, unless the user has scrolled on meanwhile. */
export function bringIntoViewOnceRead(element: HTMLElement | null): void {
  const { top } = element?.getBoundingClientRect() ?? { top: -1 };
  if (top >= 0 && top < innerHeight) bringIntoView(element);
}
