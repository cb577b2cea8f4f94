import { useEffect } from "react";
import { api } from "../lib/bridge.ts";
import { useUIStore } from "../lib/ui-store.ts";

/** Keeps the companion window in step with what the user prefers. */
export function useCompanion(): void {
  const visible = useUIStore((state) => state.companionVisible);
  const selection = useUIStore((state) => state.companionSelection);

  useEffect(() => {
    api()
      .companionSetVisible(visible)
      .catch(() => {});
  }, [visible]);

  useEffect(
    () =>
      api().onCompanionCommand((command) => {
        if (command === "show" || command === "hide") {
          useUIStore.getState().setCompanionVisible(command === "show");
        }
      }),
    [],
  );

  useEffect(() => {
    if (!visible) return;
    const publish = () => api().companionPublishPet(selection);
    publish();
    // A companion that has just opened doesn't know its character yet.
    return api().onCompanionReplayRequest(publish);
  }, [visible, selection]);
}
