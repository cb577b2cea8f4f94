import { type ReactNode, type RefObject, useEffect, useId, useRef } from "react";
import { focusIfLost } from "../hands/use-focus-after.ts";
import { Button, type ButtonProps } from "./button.tsx";
import { cx } from "./cx.ts";

interface AnswersProps extends Pick<ButtonProps, "look" | "size" | "busy"> {
  /** What will be done. */
  yes: string;
  no?: string | undefined;
  /** Why it can't be done now. */
  unavailable?: string | undefined;
  onYes: NonNullable<ButtonProps["onClick"]>;
  onNo: () => void;
}

/** The safe answer comes first and has the focus. A small one lies where the button was that asked. */
export function Answers({
  yes,
  no = "Cancel",
  look = "danger",
  size,
  busy,
  unavailable,
  onYes,
  onNo,
}: AnswersProps) {
  return (
    <div className={cx("flex gap-2", size === "small" && "flex-row-reverse")}>
      <Button size={size} autoFocus disabled={busy} onClick={onNo}>
        {no}
      </Button>
      <Button
        look={look}
        size={size}
        busy={busy}
        disabled={unavailable !== undefined}
        title={unavailable}
        onClick={onYes}
      >
        {yes}
      </Button>
    </div>
  );
}

interface QuestionProps extends Omit<AnswersProps, "size"> {
  children: ReactNode;
  /** A name, where the question itself is too long for one. */
  label?: string;
  /** What asked, and gets the focus back. It may have given way to the question. */
  asker?: RefObject<HTMLElement | null>;
  className?: string;
}

/** Asks in the place of what it is about; `ConfirmDialog` asks in front of the page. */
export function Question({ children, label, asker, className, ...answers }: QuestionProps) {
  const { busy, onNo } = answers;
  const area = useRef<HTMLFieldSetElement>(null);
  const textId = useId();

  useEffect(() => {
    if (busy) return;
    const leave = ({ target }: MouseEvent) => {
      if (target instanceof Node && !area.current?.contains(target)) onNo();
    };
    // Captured, so that the click that asked isn't heard any more.
    document.addEventListener("click", leave, true);
    return () => document.removeEventListener("click", leave, true);
  }, [busy, onNo]);

  useEffect(() => () => focusIfLost(asker?.current), [asker]);

  return (
    <fieldset
      ref={area}
      aria-label={label}
      aria-labelledby={label ? undefined : textId}
      onKeyDown={(event) => {
        if (event.key !== "Escape" || busy) return;
        event.stopPropagation();
        onNo();
      }}
      className={cx("flex min-w-0 flex-wrap items-center justify-end gap-x-3 gap-y-2", className)}
    >
      <p id={textId} className="wrap-anywhere min-w-0 grow">
        {children}
      </p>
      <Answers {...answers} size="small" />
    </fieldset>
  );
}
