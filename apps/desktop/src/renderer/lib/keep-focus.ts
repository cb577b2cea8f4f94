import { watchTyping } from "./watch-typing.ts";

const CONTROLS = ":is(button, input, select, textarea, a[href]):not(:disabled)";

/** An element around the focus, and what stood after it and before it. */
type Place = readonly [element: HTMLElement, next: Element | null, previous: Element | null];

/**
 * A ref for an area whose controls go away under the user's hands: the focus then moves to the nearest
 * one that is left. To one that was only switched off it returns by itself.
 */
export function keepFocus(area: HTMLElement | null): (() => void) | undefined {
  if (!area) return;
  let trail: readonly Place[] = [];
  const ending = new AbortController();
  const isTyping = watchTyping(document, ending.signal);
  const listening = { signal: ending.signal, capture: true };

  const note = ({ target }: Event) => {
    if (target instanceof HTMLElement && !borrows(target)) trail = placesAround(target, area);
  };
  const forget = ({ target }: Event) => {
    const stays = target instanceof Element && (trail[0]?.[0].contains(target) || borrows(target));
    if (!stays) trail = [];
  };
  document.addEventListener("focusin", note, listening);
  document.addEventListener("pointerdown", forget, listening);

  const changes = new MutationObserver(() => {
    const [own] = trail[0] ?? [];
    if (!own || own.isConnected || document.activeElement !== document.body) return;
    if (isTyping()) trail = [];
    else heir(trail)?.focus({ preventScroll: true });
  });
  changes.observe(document.body, { subtree: true, childList: true });
  return () => {
    ending.abort();
    changes.disconnect();
  };
}

/** A dialog gives the focus back, and so does a menu. */
const borrows = (target: Element) => target.closest("[role=dialog], [role=menu]") !== null;

function placesAround(element: HTMLElement | null, area: HTMLElement): Place[] {
  if (!element || !area.contains(element)) return [];
  const { nextElementSibling, previousElementSibling, parentElement } = element;
  return [
    [element, nextElementSibling, previousElementSibling],
    ...placesAround(parentElement, area),
  ];
}

function heir(trail: readonly Place[]): HTMLElement | undefined {
  const controlsIn = (near: Element | null | undefined) =>
    near?.isConnected ? [near, ...near.querySelectorAll(CONTROLS)].filter(isControl) : [];
  const from = trail.findLastIndex(([element]) => !element.isConnected);
  for (const [element, next, previous] of trail.slice(from)) {
    const nearest =
      controlsIn(element)[0] ??
      controlsIn(next)[0] ??
      // Not to a list that was left as it is: the next arrow key would choose something else in it.
      controlsIn(previous).findLast((control) => !control.matches("select"));
    if (nearest) return nearest;
  }
  return undefined;
}

const isControl = (element: Element): element is HTMLElement =>
  element.matches(CONTROLS) && !element.closest("[hidden]");
