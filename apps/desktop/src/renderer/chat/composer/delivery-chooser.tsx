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

const CHOOSER_ARROW_STEPS = new Map([
  ["ArrowUp", -1],
  ["ArrowLeft", -1],
  ["ArrowDown", 1],
  ["ArrowRight", 1],
]);

interface DeliveryChooserProps {
  onChoose: (delivery: Delivery) => void;
  onDismiss: () => void;
  /** The focus goes back to the message, whatever had it before. */
  onClosed: () => void;
}

/** The user wants to say whether a message guides the running reply or waits for its end. */
export function DeliveryChooser({ onChoose, onDismiss, onClosed }: DeliveryChooserProps) {
  const id = useId();
  const buttons = useRef<Partial<Record<Delivery, HTMLButtonElement | null>>>({});
  useChooserKeys(buttons, onChoose);

  return (
    <Dialog
      open
      onOpenChange={onDismiss}
      title="A response is in progress"
      hint="↑↓ to choose · Enter to send · S Steer · F Follow Up · Esc to cancel"
      keepsKeys
      onOpenAutoFocus={(event) => {
        event.preventDefault();
        buttons.current.steer?.focus();
      }}
      onCloseAutoFocus={(event) => {
        event.preventDefault();
        onClosed();
      }}
    >
      <div className="flex flex-col gap-2">
        {DELIVERIES.map(({ delivery, name, effect, key }) => (
          <div
            key={delivery}
            className={cx(choiceClass, "relative flex items-center gap-3 px-4 py-3")}
          >
            <div className="flex min-w-0 flex-1 flex-wrap items-center gap-x-2">
              <button
                ref={(button) => {
                  buttons.current[delivery] = button;
                }}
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

type Buttons = { readonly current: Partial<Record<Delivery, HTMLButtonElement | null>> };

function useChooserKeys(buttons: Buttons, onChoose: (delivery: Delivery) => void): void {
  const onKeyDown = useEffectEvent((event: KeyboardEvent) => {
    if (isComposing(event)) return;
    // The Return that opened the dialog may still be held down.
    const isLeftover = event.key === "Enter" && event.repeat;
    const chosen = deliveryFor(event);
    const step = CHOOSER_ARROW_STEPS.get(event.key);
    if (!isLeftover && !chosen && !step) return;
    event.preventDefault();
    event.stopPropagation();
    if (chosen) onChoose(chosen);
    if (step) focusOption(buttons, step);
  });

  // Before anything else on the page has a use for the key.
  useEffect(() => {
    window.addEventListener("keydown", onKeyDown, { capture: true });
    return () => window.removeEventListener("keydown", onKeyDown, { capture: true });
  }, []);
}

/** A Latin letter counts by what it types; on other keyboards the key's place counts. */
function deliveryFor(event: KeyboardEvent): Delivery | undefined {
  if (event.metaKey || event.ctrlKey || event.altKey) return undefined;
  const letter = /^[a-z]$/i.test(event.key) ? event.key.toUpperCase() : event.code.slice(3);
  return DELIVERIES.find(({ key }) => key === letter)?.delivery;
}

function focusOption({ current }: Buttons, step: number): void {
  const place = DELIVERIES.findIndex(
    ({ delivery }) => current[delivery] === document.activeElement,
  );
  const next = DELIVERIES.at(place < 0 ? Math.min(step, 0) : (place + step) % DELIVERIES.length);
  if (next) current[next.delivery]?.focus();
}
