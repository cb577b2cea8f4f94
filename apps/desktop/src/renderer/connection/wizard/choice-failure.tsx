import { bringIntoView } from "../../ui/bring-into-view.ts";

/** Why another HQ could not be chosen: it may take many lines of a server's output, to be copied. */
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
