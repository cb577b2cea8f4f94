import type { MobileAgentEvent } from "../../shared/chat-frames.ts";
import { reduceGrowing } from "../lib/growing-lists.ts";
import { formatElapsed } from "../words/durations.ts";
import { shorten } from "../words/truncate-text.ts";
import { summarize } from "./tool-input.ts";
import { toolLabel } from "./tool-names.ts";

/** The tool call that a reply is waiting for. */
export interface ToolStep {
  readonly id: string;
  readonly name: string;
  readonly input: unknown;
}

export interface SteerWait {
  readonly tool: string;
  readonly command: string;
  readonly elapsed: string;
}

/** Of the calls still open, the one that was opened last. */
export const currentStep = (events: readonly MobileAgentEvent[]): ToolStep | null =>
  openSteps(events).at(-1) ?? null;

const openSteps = reduceGrowing<MobileAgentEvent, readonly ToolStep[]>(
  (open, { type, id, name, input }) => {
    if (typeof id !== "string") return open;
    if (type === "tool_result") return open.filter((step) => step.id !== id);
    if (type !== "tool_use_start" || typeof name !== "string") return open;
    const step = { id, name, input };
    // A call that is opened again keeps its place.
    return open.some((other) => other.id === id)
      ? open.map((other) => (other.id === id ? step : other))
      : [...open, step];
  },
  [],
);

const STEP_SUMMARY_MAX = 40;

/** Why a steer hasn't reached the agent yet: the step that it waits for. */
export function steerWait(step: ToolStep | null, elapsedMs: number | null): SteerWait | null {
  if (!step) return null;
  const command = summarize(step.name, step.input);
  return {
    tool: toolLabel(step.name),
    command: shorten(command, STEP_SUMMARY_MAX),
    elapsed: elapsedMs !== null && elapsedMs >= 1000 ? formatElapsed(elapsedMs) : "",
  };
}

/** The agent has a browser whose live view can be offered. */
export const usedBrowserTool = reduceGrowing<MobileAgentEvent, boolean>(
  (hasUsed, { type, name }) =>
    hasUsed ||
    ((type === "tool_use_start" || type === "tool_result") &&
      typeof name === "string" &&
      name.startsWith("browser_") &&
      name !== "browser_profiles"),
  false,
);
