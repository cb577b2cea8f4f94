/** Between two ways to the same end. */
export function OrDivider() {
  return (
    <div className="flex items-center gap-3 text-ink-faint text-small before:h-px before:flex-1 before:bg-line after:h-px after:flex-1 after:bg-line">
      or
    </div>
  );
}
