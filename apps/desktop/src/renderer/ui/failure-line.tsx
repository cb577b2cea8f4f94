/** Why something didn't work, under its control; nothing while all is well. */
export function FailureLine({ children }: { children: string | null | undefined }) {
  if (!children) return null;
  return (
    <p role="alert" className="wrap-anywhere text-bad text-small">
      {children}
    </p>
  );
}
