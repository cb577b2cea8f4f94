import { Tooltip as Radix } from "radix-ui";
import type { FocusEvent, ReactNode, SyntheticEvent } from "react";

/** Mounted once around a page's content. */
export function TooltipProvider({ children }: { children: ReactNode }) {
  return (
    // One that stayed open under the pointer would keep it from the controls that it covers.
    <Radix.Provider delayDuration={500} skipDelayDuration={200} disableHoverableContent>
      {children}
    </Radix.Provider>
  );
}

interface TooltipProps {
  text: ReactNode;
  side?: "top" | "right" | "bottom" | "left";
  /** Asked before it opens: false where the text stands in its place already. */
  isNeeded?: () => boolean;
  /** One element that takes a ref and pointer events. */
  children: ReactNode;
}

export function Tooltip({ text, side = "bottom", isNeeded, children }: TooltipProps) {
  const onlyIfNeeded = (event: SyntheticEvent) => {
    if (isNeeded?.() === false) event.preventDefault();
  };
  return (
    <Radix.Root>
      <Radix.Trigger
        asChild
        onPointerMove={onlyIfNeeded}
        onFocus={(event) => {
          onlyForKeyboard(event);
          onlyIfNeeded(event);
        }}
      >
        {children}
      </Radix.Trigger>
      <Radix.Portal>
        <Radix.Content
          // For the eyes: the name tells the same, and a screen reader would say it twice more. Without an
          // id it is no description.
          id=""
          aria-hidden
          side={side}
          sideOffset={6}
          collisionPadding={8}
          className="z-50 max-w-72 animate-appear rounded-small bg-overlay px-2 py-1 text-ink text-small shadow-popover"
        >
          {text}
        </Radix.Content>
      </Radix.Portal>
    </Radix.Root>
  );
}

/**
 * Where the keyboard moves on from another control. One that gets the focus back after a click, from
 * a dialog or from another window has nothing to explain, and would cover the controls beside it.
 */
function onlyForKeyboard(event: FocusEvent) {
  if (!event.relatedTarget || !event.target.matches(":focus-visible")) event.preventDefault();
}
