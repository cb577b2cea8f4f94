import type { KeyboardEvent } from "react";
import { isComposing } from "../../hands/is-composing.ts";
import { isResting } from "../../hands/what-goes.ts";

const STEPS: Readonly<Record<string, number>> = {
  ArrowDown: 1,
  ArrowRight: 1,
  ArrowUp: -1,
  ArrowLeft: -1,
};

/**
 * On a card, up and down go from card to card, and Enter acts or leads into it. Inside it the
 * arrows go from control to control and back out, so that no other key is needed.
 */
export function onCardKey(event: KeyboardEvent<HTMLElement>, entry: HTMLElement | null): void {
  const { key, currentTarget: card, target } = event;
  if (event.altKey || event.ctrlKey || event.metaKey || event.shiftKey) return;
  if (isComposing(event.nativeEvent)) return;
  if (!(target instanceof HTMLElement)) return;

  if (key === "Enter") {
    if (target === card) enter(event, entry);
    return;
  }

  const step = STEPS[key];
  const isVertical = key === "ArrowDown" || key === "ArrowUp";
  if (!step || usesArrows(target, isVertical)) return;
  event.preventDefault();
  const next =
    target === card && isVertical ? neighbourOf(card, step) : stopAfter(card, target, step);
  if (next instanceof HTMLElement) next.focus();
}

function enter(event: KeyboardEvent<HTMLElement>, entry: HTMLElement | null): void {
  const card = event.currentTarget;
  event.preventDefault();
  const primary = card.querySelector<HTMLElement>("[data-primary]");
  const start = card.querySelector<HTMLElement>("[role=radio], [role=checkbox]") ?? entry;
  // When a card goes, the next one gets the focus without being chosen. So the first Enter only leads to
  // its button, and does nothing if the mouse was used last.
  if (!isResting(card)) start ? start.focus() : primary?.click();
  else if (card.matches(":focus-visible")) (start ?? primary)?.focus();
}

/** A text field moves its caret, and a long text scrolls. */
const usesArrows = (element: HTMLElement, isVertical: boolean): boolean =>
  element instanceof HTMLInputElement ? !isVertical : element.matches("dd, dd *");

const neighbourOf = (card: HTMLElement, step: number) =>
  step > 0 ? card.nextElementSibling : card.previousElementSibling;

function stopAfter(card: HTMLElement, from: HTMLElement, step: number) {
  const controls = [...card.querySelectorAll("button:enabled, input:enabled")];
  const lies = (side: number) => (control: Element) => from.compareDocumentPosition(control) & side;
  return step > 0
    ? (controls.find(lies(Node.DOCUMENT_POSITION_FOLLOWING)) ?? card)
    : (controls.findLast(lies(Node.DOCUMENT_POSITION_PRECEDING)) ?? card);
}
