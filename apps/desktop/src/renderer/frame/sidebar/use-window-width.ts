import { useSyncExternalStore } from "react";

export const useWindowWidth = (): number => useSyncExternalStore(onResize, () => innerWidth);

function onResize(changed: () => void) {
  addEventListener("resize", changed);
  return () => removeEventListener("resize", changed);
}
