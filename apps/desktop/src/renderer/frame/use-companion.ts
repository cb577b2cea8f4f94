import { useEffect } from "react";
import { api } from "../lib/api.ts";
import { useUIStore } from "../lib/ui-store.ts";

/**
 * Keeps the companion window in step with what the user prefers, for as long as the shell is there.
 * Until that is known, a companion that a reload of the page has left open stays.
 */
export function useCompanion(hasShell: boolean | undefined): void {
  const visible = useUIStore((state) => state.companionVisible) && hasShell;
  const selection = useUIStore((state) => state.companionSelection);

  useEffect(() => {
    if (visible === undefined) return;
    api.companionSetVisible(visible).catch(() => {});
  }, [visible]);

  useEffect(
    () =>
      api.onCompanionCommand((command) => {
        if (command === "show" || command === "hide") {
          useUIStore.getState().setCompanionVisible(command === "show");
        }
      }),
    [],
  );

  useEffect(() => {
    if (!visible) return;
    const publish = () => api.companionPublishPet(selection);
    publish();
    // A companion that has just opened doesn't know its character yet.
    return api.onCompanionReplayRequest(publish);
  }, [visible, selection]);
}
