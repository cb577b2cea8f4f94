import type { ReactNode } from "react";
import { OrvantaMark } from "../../ui/brand-mark.tsx";

/** Around every screen of the sign-in: it fills the place that holds it. */
export function AccountFrame({ children }: { children?: ReactNode }) {
  return (
    <div className="mx-auto flex min-h-full w-full max-w-[420px] flex-col justify-center gap-6 py-2">
      <div className="flex justify-center">
        <OrvantaMark size={56} />
      </div>
      {children}
    </div>
  );
}

export function Title({ children }: { children: ReactNode }) {
  return <h1 className="text-balance text-center font-semibold text-heading">{children}</h1>;
}

export function Lead({ children }: { children: ReactNode }) {
  return <p className="text-pretty text-center text-body text-ink-muted">{children}</p>;
}

export function ErrorText({ id, children }: { id?: string; children: ReactNode }) {
  if (!children) return null;
  return (
    <p id={id} role="alert" className="text-pretty text-bad text-ui">
      {children}
    </p>
  );
}
