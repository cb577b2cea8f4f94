import type { ReactNode } from "react";
import { OrvantaMark } from "../../ui/brand-mark.tsx";
import { Screen } from "../../ui/screen.tsx";

/** A screen under the mark of orvanta, such as those of the sign-in. */
export function AccountFrame({ children }: { children?: ReactNode }) {
  return (
    <Screen>
      <div className="flex justify-center">
        <OrvantaMark size={56} />
      </div>
      {children}
    </Screen>
  );
}
