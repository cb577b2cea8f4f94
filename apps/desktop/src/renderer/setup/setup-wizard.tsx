import { OrvantaMark } from "../ui/brand-mark.tsx";

/** The first steps with orvanta; it opens the path that it ends with. */
export function SetupWizard(_: { onComplete: (path?: string) => void }) {
  return (
    <main className="flex h-full flex-col items-center justify-center gap-4 p-8 text-center">
      <OrvantaMark size={56} />
      <h1 className="font-semibold text-heading">Welcome to orvanta</h1>
      <p className="text-body text-ink-muted">No HQ is set up on this computer yet.</p>
    </main>
  );
}
