import type { ReactNode } from "react";
import { OrvantaMark } from "../../ui/brand-mark.tsx";

/** Around every screen of the sign-in: a column in the middle of the flex column that holds it. */
export function AccountFrame({ children }: { children?: ReactNode }) {
  return (
    <div className="m-auto flex w-full max-w-[420px] flex-col gap-5">
      <div className="flex justify-center">
        <OrvantaMark size={56} />
      </div>
      {children}
    </div>
  );
}

/** What the screen asks for, and what one needs to know to answer. */
export function Heading({ title, children }: { title: string; children?: ReactNode }) {
  return (
    <header className="flex flex-col gap-2 text-center">
      <h1 className="text-balance font-semibold text-heading">{title}</h1>
      {children && <p className="text-pretty text-body text-ink-muted">{children}</p>}
    </header>
  );
}

export function ErrorText({ id, children }: { id?: string; children: ReactNode }) {
  if (!children) return null;
  return (
    <p id={id} role="alert" className="text-pretty text-bad text-ui">
      {children}
    </p>
  );
}
