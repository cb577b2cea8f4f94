import type { ReactNode } from "react";
import { HqAtNight } from "../../ui/pixel-scenes.tsx";
import { Screen } from "../../ui/screen.tsx";

/** A screen of the sign-in. Before it the HQ is still dark. */
export function AccountFrame({ children }: { children?: ReactNode }) {
  return (
    <Screen>
      <HqAtNight floorsLit={0} />
      {children}
    </Screen>
  );
}
