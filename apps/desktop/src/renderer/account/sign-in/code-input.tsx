import {
  type ChangeEvent,
  type ClipboardEvent,
  type KeyboardEvent,
  useEffect,
  useRef,
  useState,
} from "react";
import { isComposing } from "../../hands/is-composing.ts";
import { cx } from "../../ui/cx.ts";
import { inputClass } from "../../ui/field.tsx";
import { plainDigits } from "../../words/typed.ts";

const DIGIT_KEYS = [0, 1, 2, 3, 4, 5];

interface CodeInputProps {
  readonly disabled: boolean;
  readonly onComplete: (code: string) => void;
}

/** Six fields for six digits. The last digit submits them, typed or pasted. */
export function CodeInput({ disabled, onComplete }: CodeInputProps) {
  const [digits, setDigits] = useState<readonly string[]>(() => DIGIT_KEYS.map(() => ""));
  const group = useRef<HTMLFieldSetElement>(null);

  const focus = (field: number) => group.current?.querySelectorAll("input")[field]?.focus();
  // biome-ignore lint/correctness/useExhaustiveDependencies: only when the fields open for typing
  useEffect(() => {
    if (!disabled) focus(0);
  }, [disabled]);

  const fill = (from: number, run: string) => {
    const next = digits.map((digit, field) => run[field - from] ?? digit);
    setDigits(next);
    focus(Math.min(from + run.length, DIGIT_KEYS.length - 1));
    if (!disabled && next.every(Boolean)) onComplete(next.join(""));
  };
  const empty = (field: number) => setDigits(digits.with(field, ""));

  const read = (field: number, text: string) => {
    const typed = onlyDigits(text);
    if (typed) fill(field, typed);
    else empty(field);
  };

  const change = (field: number, { target, nativeEvent }: ChangeEvent<HTMLInputElement>) => {
    // What an input method still writes is read at its end.
    const isUnderWay = nativeEvent instanceof InputEvent && nativeEvent.isComposing;
    if (isUnderWay) setDigits(digits.with(field, target.value));
    else read(field, target.value);
  };

  const paste = (field: number, event: ClipboardEvent) => {
    const pasted = onlyDigits(event.clipboardData.getData("text"));
    if (!pasted) return;
    event.preventDefault();
    if (pasted.length >= DIGIT_KEYS.length) fill(0, pasted.slice(0, DIGIT_KEYS.length));
    else fill(field, pasted);
  };

  const pressKey = (field: number, event: KeyboardEvent) => {
    if (isComposing(event.nativeEvent)) return;
    // A field that is full takes no other digit, and tells nothing of the one that it holds.
    if (/^[0-9]$/.test(event.key) && !event.ctrlKey && !event.metaKey && !event.altKey) {
      event.preventDefault();
      return fill(field, event.key);
    }
    if (event.key !== "Backspace" || digits[field] || field === 0) return;
    event.preventDefault();
    empty(field - 1);
    focus(field - 1);
  };

  return (
    <fieldset ref={group} disabled={disabled} className="flex justify-center gap-2">
      <legend className="sr-only">Code</legend>
      {DIGIT_KEYS.map((field) => (
        <input
          key={field}
          aria-label={`Digit ${field + 1}`}
          inputMode="numeric"
          autoComplete={field === 0 ? "one-time-code" : "off"}
          maxLength={1}
          value={digits[field]}
          onChange={(event) => change(field, event)}
          onCompositionEnd={({ data }) => read(field, data)}
          onPaste={(event) => paste(field, event)}
          onKeyDown={(event) => pressKey(field, event)}
          onFocus={(event) => event.target.select()}
          className={cx(inputClass, "h-14 w-12 px-0 text-center font-semibold text-heading")}
        />
      ))}
    </fieldset>
  );
}

const onlyDigits = (text: string) => plainDigits(text).replace(/[^0-9]/g, "");
