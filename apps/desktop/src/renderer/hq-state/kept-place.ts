import { onHqSwitch } from "../lib/hq-store.ts";

/** How far a screen was scrolled, for the next visit. With another HQ it begins at the top. */
export function createKeptPlace() {
  let place = 0;
  onHqSwitch(() => {
    place = 0;
  });
  /** Once more, when the content has got its height. */
  const restore = (box: HTMLElement | null) => {
    if (box) box.scrollTop = place;
  };
  return {
    restore,
    /** As a `ref` of what scrolls: takes it back there, and follows the user from then on. */
    keep(box: HTMLElement | null): (() => void) | undefined {
      if (!box) return;
      restore(box);
      const note = () => {
        place = box.scrollTop;
      };
      box.addEventListener("scroll", note);
      return () => box.removeEventListener("scroll", note);
    },
  };
}

/**
 * The same for a list whose rows go and change their height: it begins again at the row at which it
 * was left or, if that one is gone, at the next. They bear their names as `data-row-key`.
 */
export function createKeptRow() {
  let kept: { readonly keys: readonly (string | undefined)[]; readonly top: number } | undefined;
  onHqSwitch(() => {
    kept = undefined;
  });
  return (box: HTMLElement | null): (() => void) | undefined => {
    if (!box) return;
    const rows = () => [...box.querySelectorAll<HTMLElement>("[data-row-key]")];
    const top = (row: HTMLElement) =>
      row.getBoundingClientRect().top - box.getBoundingClientRect().top;
    const row = rows().find(({ dataset }) => kept?.keys.includes(dataset.rowKey));
    if (row && kept) box.scrollTop += top(row) - kept.top;
    return () => {
      const left = rows();
      // The first row that begins in sight. Rows above it may have another height at the return.
      const first = left.findIndex((row) => top(row) >= 0);
      // A list that stood at its top shows at the return what has come above it.
      const row = box.scrollTop > 0 ? left.at(first) : undefined;
      kept = row && { keys: left.slice(first).map(({ dataset }) => dataset.rowKey), top: top(row) };
    };
  };
}
