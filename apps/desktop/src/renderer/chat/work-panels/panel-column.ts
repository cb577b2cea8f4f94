import { type RefObject, useEffect, useEffectEvent, useRef, useSyncExternalStore } from "react";
import { cx } from "../../ui/cx.ts";

const PANEL_OVERLAY_QUERY = "(width < 1023px)";

/**
 * Open panels share one column: side by side they would leave the chat no room. It lies over the
 * chat where the window is too narrow for both; "narrow-panels" in tokens.css is the same query.
 */
export const panelColumnClass = (isWide: boolean): string =>
  cx(
    "flex max-w-1/2 shrink-0 flex-col empty:hidden *:flex-1 *:not-first:border-t",
    "narrow-panels:absolute narrow-panels:inset-y-0 narrow-panels:right-0 narrow-panels:z-30 narrow-panels:max-w-full narrow-panels:bg-panel narrow-panels:shadow-dialog",
    isWide ? "w-120 narrow-panels:w-136" : "w-80 xl:w-96 narrow-panels:w-96",
  );

/** Panels lie over the chat, so only one of them may be open. */
export const useNarrowPanels = (): boolean =>
  useSyncExternalStore(subscribePanelOverlay, panelsOverlay);

function subscribePanelOverlay(onChange: () => void): () => void {
  const query = matchMedia(PANEL_OVERLAY_QUERY);
  query.addEventListener("change", onChange);
  return () => query.removeEventListener("change", onChange);
}

export const panelsOverlay = (): boolean => matchMedia(PANEL_OVERLAY_QUERY).matches;

/**
 * A ref for the panels' column. Where it lies over the chat, Tab may lead to something below the panels
 * that can't be seen: then they make way.
 */
export function useMakeWay(closePanels: () => void): RefObject<HTMLDivElement | null> {
  const column = useRef<HTMLDivElement>(null);
  const onKeyUp = useEffectEvent(({ key, target }: KeyboardEvent) => {
    const panels = column.current;
    if (key !== "Tab" || !panels?.hasChildNodes() || !panelsOverlay()) return;
    if (!(target instanceof HTMLElement) || panels.contains(target)) return;
    const end = target.getBoundingClientRect().right;
    const isBelow =
      panels.parentElement?.contains(target) && end > panels.getBoundingClientRect().left;
    if (!isBelow) return;
    closePanels();
    target.focus();
  });
  useEffect(() => {
    window.addEventListener("keyup", onKeyUp);
    return () => window.removeEventListener("keyup", onKeyUp);
  }, []);
  return column;
}
