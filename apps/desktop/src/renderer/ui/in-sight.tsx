import type { ReactNode } from "react";

/** For a failure on a long page: what it is about may lie far below. */
export const InSight = ({ children }: { children: ReactNode }) => (
  <div className="wrap-anywhere sticky top-2 z-10 max-h-[33vh] overflow-y-auto rounded-control bg-canvas">
    {children}
  </div>
);
