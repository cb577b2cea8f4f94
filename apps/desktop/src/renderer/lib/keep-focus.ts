import { watchTyping } from "./watch-typing.ts";

const CONTROLS = ":is(button, input, select, textarea, a[href]):not(:disabled)";

/** An element around the focus, and what stood after it. */
type Place = readonly [element: HTMLElement, next: Element | null];

/**
 * A ref for an area whose controls go away or are switched off under the user's hands. The focus
 * returns to a control that is on again, and moves to the nearest one when its own is gone.
 */
export function keepFocus(area: HTMLElement | null): (() => void) | undefined {
  if (!area) return;
  let trail: readonly Place[] = [];
  let wasOff = false;
  const ending = new AbortController();
  const isTyping = watchTyping(document, ending.signal);
  const listening = { signal: ending.signal, capture: true };

  const note = ({ target }: Event) => {
    // A dialog only borrows the focus.
    if (!(target instanceof HTMLElement) || target.closest("[role=dialog]")) return;
    trail = placesAround(target, area);
    wasOff = false;
  };
  const forget = ({ target }: Event) => {
    if (!(target instanceof Node && trail[0]?.[0].contains(target))) trail = [];
  };
  document.addEventListener("focusin", note, listening);
  document.addEventListener("pointerdown", forget, listening);

  const changes = new MutationObserver(() => {
    const [own] = trail[0] ?? [];
    wasOff ||= own?.matches(":disabled") ?? false;
    if (!own || document.activeElement !== document.body) return;
    // The body also has the focus for a moment while Tab moves it on, and that must not be undone.
    if (!own.isConnected && isTyping()) trail = [];
    else if (!own.isConnected) heir(trail)?.focus({ preventScroll: true });
    else if (wasOff) own.focus({ preventScroll: true });
  });
  changes.observe(document.body, { subtree: true, childList: true, attributeFilter: ["disabled"] });
  return () => {
    ending.abort();
    changes.disconnect();
  };
}

function placesAround(element: HTMLElement | null, area: HTMLElement): Place[] {
  if (!element || !area.contains(element)) return [];
  return [[element, element.nextElementSibling], ...placesAround(element.parentElement, area)];
}

function heir(trail: readonly Place[]): HTMLElement | undefined {
  const gone = trail.findLast(([element]) => !element.isConnected);
  return [gone?.[1], ...trail.map(([element]) => element)]
    .flatMap((near) => (near?.isConnected ? [near, ...near.querySelectorAll(CONTROLS)] : []))
    .find(isControl);
}

const isControl = (element: Element): element is HTMLElement =>
  element.matches(CONTROLS) && !element.closest("[hidden]");
