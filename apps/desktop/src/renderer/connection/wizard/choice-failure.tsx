import { bringIntoView } from "../../ui/bring-into-view.ts";

/**
 * Why another HQ could not be chosen, which may take many lines of a server's output. A `FailureLine`
 * would take it back at once: the HQ in use is there, and this is about the other one.
 */
export function ChoiceFailure({ children }: { children: string | false | null | undefined }) {
  if (!children) return null;
  return (
    <p
      key={children}
      ref={bringIntoView}
      role="alert"
      data-selectable
      className="wrap-anywhere scroll-my-6 text-bad text-small"
    >
      {children}
    </p>
  );
}
