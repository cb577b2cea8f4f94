import type { KeyboardEvent } from "react";

const buttonsIn = (group: Element | null): HTMLElement[] => [
  ...(group?.querySelectorAll<HTMLElement>("[data-agent-id]") ?? []),
];

export const buttonOf = (group: Element | null, agentId: string | undefined) =>
  buttonsIn(group).find(({ dataset }) => dataset.agentId === agentId);

/** The one agent of a group that the Tab key stops at. */
export const rovingAgent = (order: readonly string[], active: string | null) =>
  order.find((agentId) => agentId === active) ?? order[0];

/** Moves the focus among agents' buttons that stand in this order, so many to a row. */
export function moveFocus(event: KeyboardEvent, order: readonly string[], cols: number): void {
  if (event.metaKey || event.ctrlKey || event.altKey) return;
  const current = buttonsIn(event.currentTarget).find((button) => button === event.target);
  const index = order.indexOf(current?.dataset.agentId ?? "");
  const moves: Record<string, number> = {
    ArrowRight: 1,
    ArrowLeft: -1,
    ArrowDown: cols,
    ArrowUp: -cols,
    Home: -order.length,
    End: order.length,
  };
  const move = moves[event.key];
  if (move === undefined || index < 0) return;
  event.preventDefault();
  const next = order[Math.min(order.length - 1, Math.max(0, index + move))];
  buttonOf(event.currentTarget, next)?.focus();
}
