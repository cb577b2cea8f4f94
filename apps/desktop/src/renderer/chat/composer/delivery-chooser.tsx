import { useEffect, useEffectEvent, useId, useRef } from "react";
import { isComposing } from "../../hands/is-composing.ts";
import { choiceClass } from "../../ui/choice.ts";
import { cx } from "../../ui/cx.ts";
import { Dialog } from "../../ui/dialog.tsx";
import { Kbd } from "../../ui/kbd.tsx";
import type { Delivery } from "./delivery-choice.ts";

export const DELIVERIES = [
  { delivery: "steer", name: "Steer", effect: "Guide the response in progress", key: "S" },
  {
    delivery: "followUp",
    name: "Follow Up",
    effect: "Send after this response finishes",
    key: "F",
  },
] as const satisfies readonly { delivery: Delivery; [text: string]: string }[];

interface DeliveryChooserProps {
  onChoose: (delivery: Delivery) => void;
  onDismiss: () => void;
}

/** The user wants to say whether a message guides the running reply or waits for its end. */
export function DeliveryChooser({ onChoose, onDismiss }: DeliveryChooserProps) {
  const id = useId();
  const options = useRef<HTMLDivElement>(null);
  const onKeyDown = useEffectEvent((event: KeyboardEvent) => {
    if (isComposing(event)) return;
    const chosen = deliveryFor(event);
    const isArrow = event.key.startsWith("Arrow");
    if (!chosen && !isArrow) return;
    event.preventDefault();
    event.stopPropagation();
    if (chosen) onChoose(chosen);
    else options.current?.querySelector<HTMLElement>("button:not(:focus)")?.focus();
  });
  // Before anything else on the page has a use for the key.
  useEffect(() => {
    window.addEventListener("keydown", onKeyDown, { capture: true });
    return () => window.removeEventListener("keydown", onKeyDown, { capture: true });
  }, []);

  return (
    <Dialog
      open
      onOpenChange={onDismiss}
      title="A response is in progress"
      hint="↑↓ to choose · Enter to send · S Steer · F Follow Up · Esc to cancel"
      keepsKeys
    >
      <div ref={options} className="flex flex-col gap-2">
        {DELIVERIES.map(({ delivery, name, effect, key }) => (
          <div
            key={delivery}
            className={cx(choiceClass, "relative flex items-center gap-3 px-4 py-3")}
          >
            <div className="flex min-w-0 flex-1 flex-wrap items-center gap-x-2">
              <button
                type="button"
                aria-describedby={`${id}-${delivery}`}
                onClick={() => onChoose(delivery)}
                className="font-medium text-body outline-none after:absolute after:inset-0 after:rounded-control after:ring-accent after:ring-inset focus:after:ring-2"
              >
                {name}
              </button>
              <span id={`${id}-${delivery}`} className="w-full text-ink-muted">
                {effect}
              </span>
            </div>
            <Kbd>{key}</Kbd>
          </div>
        ))}
      </div>
    </Dialog>
  );
}

/** A Latin letter counts by what it types; on other keyboards the key's place counts. */
function deliveryFor(event: KeyboardEvent): Delivery | undefined {
  if (event.metaKey || event.ctrlKey || event.altKey) return undefined;
  const letter = /^[a-z]$/i.test(event.key) ? event.key.toUpperCase() : event.code.slice(3);
  return DELIVERIES.find(({ key }) => key === letter)?.delivery;
}
