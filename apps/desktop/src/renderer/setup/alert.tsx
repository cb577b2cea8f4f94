/** Why something did not work, in the middle of a screen. */
export function Alert({ children }: { children: string | null | undefined }) {
  if (!children) return null;
  return (
    <p role="alert" className="text-pretty break-words text-center text-bad text-ui">
      {children}
    </p>
  );
}
