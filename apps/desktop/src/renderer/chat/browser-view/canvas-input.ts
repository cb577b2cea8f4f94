import type { ComponentProps, KeyboardEvent, MouseEvent, PointerEvent } from "react";
import { letter } from "../../../shared/shortcuts.ts";
import { isChord } from "../../hands/is-chord.ts";
import { isComposing } from "../../hands/is-composing.ts";
import type { KeyPress, ViewerController } from "./viewer-controller.ts";

const MOVE_INTERVAL_MS = 33;
const PASTE = [letter("v"), { ...letter("v"), shift: true }] as const;
const BUTTONS = ["left", "middle", "right"] as const;

/** The canvas's handlers while the user has control. It keeps every key but the one that leaves it. */
export function canvasInput(
  viewer: ViewerController,
  onLeave: () => void,
): ComponentProps<"canvas"> {
  let lastMove = Number.NEGATIVE_INFINITY;

  function press(event: PointerEvent, phase: "down" | "up"): void {
    event.preventDefault();
    const [point, box] = locate(event);
    const button = BUTTONS[event.button];
    viewer.pointer({ ...point, phase, ...(button && { button }) }, box);
  }

  function key(event: KeyboardEvent, phase: "down" | "up"): void {
    event.stopPropagation();
    if (isPasteShortcut(event)) return;
    // What it writes comes by itself.
    if (phase === "down" && isWriting(event)) return;
    event.preventDefault();
    if (event.key === "Escape" && event.shiftKey) onLeave();
    else viewer.key(event, phase);
  }

  return {
    onPointerDown(event) {
      event.currentTarget.focus();
      event.currentTarget.setPointerCapture(event.pointerId);
      press(event, "down");
    },
    onPointerUp: (event) => press(event, "up"),
    onPointerMove(event) {
      if (event.timeStamp - lastMove < MOVE_INTERVAL_MS) return;
      lastMove = event.timeStamp;
      const [point, box] = locate(event);
      viewer.pointer({ ...point, phase: "move" }, box);
    },
    onWheel(event) {
      const [point, box] = locate(event);
      viewer.scroll({ ...point, dx: event.deltaX, dy: event.deltaY }, box);
    },
    onKeyDown: (event) => key(event, "down"),
    onKeyUp: (event) => key(event, "up"),
    onBlur: viewer.releaseKeys,
    onPaste(event) {
      event.preventDefault();
      event.stopPropagation();
      viewer.text(event.clipboardData.getData("text/plain"));
    },
  };
}

/** A part of a sign, or a whole one: those may need Ctrl and Alt, as "@" does on a German keyboard. */
function isWriting(event: KeyboardEvent): boolean {
  const { key, ctrlKey, metaKey, nativeEvent } = event;
  if (key === "Dead" || isComposing(nativeEvent)) return true;
  const isCommand = (ctrlKey || metaKey) && !event.getModifierState("AltGraph");
  return [...key].length === 1 && !isCommand;
}

const isPasteShortcut = (press: KeyPress): boolean =>
  (press.ctrlKey || press.metaKey) && !press.altKey && PASTE.some((chord) => isChord(press, chord));

function locate({ currentTarget, clientX, clientY }: MouseEvent) {
  const box = currentTarget.getBoundingClientRect();
  const within = (value: number, most: number) => Math.min(most, Math.max(0, value));
  const x = within(clientX - box.left, box.width);
  const y = within(clientY - box.top, box.height);
  return [{ x, y }, box] as const;
}
