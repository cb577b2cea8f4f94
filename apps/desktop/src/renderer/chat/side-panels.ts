import { useSyncExternalStore } from "react";

const PANEL_OVERLAY_QUERY = "(width < 1023px)";

/**
 * For a panel in the chat's row that lies over the chat where the window has no room for both.
 * The variant "narrow-panels" in tokens.css is the same query.
 */
export const OVERLAY_PANEL_CLASS =
  "w-80 shrink-0 xl:w-96 narrow-panels:absolute narrow-panels:inset-y-0 narrow-panels:right-0 narrow-panels:z-30 narrow-panels:w-96 narrow-panels:max-w-full narrow-panels:shadow-dialog";

/** Panels lie over the chat, so only one of them may be open. */
export const useNarrowPanels = (): boolean =>
  useSyncExternalStore(subscribePanelOverlay, panelsOverlay);

function subscribePanelOverlay(onChange: () => void): () => void {
  const query = matchMedia(PANEL_OVERLAY_QUERY);
  query.addEventListener("change", onChange);
  return () => query.removeEventListener("change", onChange);
}

const panelsOverlay = (): boolean => matchMedia(PANEL_OVERLAY_QUERY).matches;
