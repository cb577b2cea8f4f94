import type { MobileAgentEvent } from "../../shared/chat-frames.ts";
import type { SubagentEntry } from "../../shared/conversations.ts";
import { reduceGrowing } from "../lib/growing-lists.ts";

export type SubagentStatus =
  "running" | "waiting" | "done" | "failed" | "cancelled" | "interrupted" | "max_turns";

/** One sub-agent, folded from the events of the reply that started it. */
export interface SubagentGroup {
  readonly subagentId: string;
  readonly type: string;
  readonly name?: string;
  readonly description: string;
  readonly status: SubagentStatus;
  readonly background: boolean;
  readonly depth: number;
  readonly startedAt: string;
  readonly endedAt?: string;
  readonly toolCallCount: number;
  /** Where in the event list the group is drawn. */
  readonly anchorIndex: number;
  /** The list doesn't hold its start. */
  readonly orphan: boolean;
  /** It was started back to back with the group before it. */
  readonly adjacentToPrevious: boolean;
  readonly model?: string;
  readonly usage?: unknown;
  readonly report?: string;
  readonly question?: string;
  readonly detail?: string;
}

const TERMINAL_STATUSES = ["done", "failed", "cancelled", "interrupted", "max_turns"] as const;
type TerminalStatus = (typeof TERMINAL_STATUSES)[number];

const FOLDED_EVENT_TYPES = ["subagent_started", "subagent_progress", "subagent_finished"];
const RETIRED_EVENT_TYPES = ["worker_spawned", "worker_status", "worker_done"];
const CHROME_EVENT_TYPES = [...FOLDED_EVENT_TYPES, ...RETIRED_EVENT_TYPES, "agent_spawned"];
/** The tool whose calls start sub-agents. */
const SPAWNING_TOOL = "agent";

export const isSubagentEvent = (type: string): boolean =>
  FOLDED_EVENT_TYPES.includes(type) || RETIRED_EVENT_TYPES.includes(type);

export const isTerminalSubagentStatus = (status: string): status is TerminalStatus =>
  TERMINAL_STATUSES.some((terminal) => terminal === status);

/** The status of a row of the HQ's list, in the words of the groups. */
export const rowStatusOf = (status: SubagentEntry["status"]): SubagentStatus =>
  status === "waiting_input" ? "waiting" : status;

/** The HQ's list knows more than the reply, where it lists the sub-agent. */
export const resolveSubagentStatus = (
  group: SubagentGroup,
  entry?: SubagentEntry,
): SubagentStatus => (entry ? rowStatusOf(entry.status) : group.status);

export const resolveSubagentQuestion = (
  group: SubagentGroup,
  entry?: SubagentEntry,
): string | undefined =>
  isTerminalSubagentStatus(resolveSubagentStatus(group, entry)) ? undefined : group.question;

/** A one-shot sub-agent takes an answer, but no other message. */
export const isOneShotBlocked = (entry?: SubagentEntry): boolean =>
  entry?.oneShot === true && entry.status !== "waiting_input";

/** What the events so far have told about one sub-agent. */
interface Fold {
  readonly subagentId: string;
  anchorIndex: number;
  started: boolean;
  live: "running" | "waiting";
  terminal?: TerminalStatus;
  name?: string;
  type?: string;
  description?: string;
  background?: boolean;
  depth?: number;
  startedAt?: string;
  endedAt?: string;
  model?: string;
  question?: string;
  detail?: string;
  report?: string;
  usage?: unknown;
  progressCount?: number;
  finishCount?: number;
}

/** The sub-agents of one event list, in the order in which they are drawn. */
export function groupSubagentEvents(
  events: readonly MobileAgentEvent[],
  isStreaming: boolean,
): SubagentGroup[] {
  const folds = new Map<string, Fold>();
  events.forEach((event, index) => {
    const subagentId = subagentIdOf(event);
    if (!subagentId) return;
    const fold = folds.get(subagentId) ?? {
      subagentId,
      anchorIndex: index,
      started: false,
      live: "running",
    };
    folds.set(subagentId, fold);
    foldEvent(fold, event, index);
  });

  return [...folds.values()]
    .toSorted((a, b) => a.anchorIndex - b.anchorIndex)
    .map((fold, index, ordered) =>
      groupOf(fold, isStreaming, isAdjacent(ordered[index - 1], fold, events)),
    );
}

const subagentIdOf = (event: MobileAgentEvent): string | undefined =>
  FOLDED_EVENT_TYPES.includes(event.type) ? text(event.subagentId) : undefined;

function foldEvent(fold: Fold, event: MobileAgentEvent, index: number): void {
  const named = {
    name: text(event.name) ?? fold.name,
    type: text(event.subagentType) ?? fold.type,
    description: text(event.description) ?? fold.description,
  };
  switch (event.type) {
    case "subagent_started":
      if (!fold.started) fold.anchorIndex = index;
      Object.assign(fold, named, {
        started: true,
        background: typeof event.background === "boolean" ? event.background : fold.background,
        depth: number(event.depth) ?? fold.depth,
        startedAt: text(event.startedAt) ?? fold.startedAt,
        model: text(event.model) ?? fold.model,
      });
      break;
    case "subagent_progress":
      fold.live = event.status === "waiting_input" ? "waiting" : "running";
      fold.question = text(event.question);
      fold.detail = fold.question ?? text(event.detail) ?? fold.detail;
      fold.progressCount = number(event.toolCallCount) ?? fold.progressCount;
      break;
    case "subagent_finished": {
      const status = text(event.status) ?? "";
      Object.assign(fold, named, {
        terminal: isTerminalSubagentStatus(status) ? status : "done",
        report: text(event.report),
        finishCount: number(event.toolCallCount) ?? fold.finishCount,
        startedAt: text(event.startedAt) ?? fold.startedAt,
        endedAt: text(event.endedAt) ?? fold.endedAt,
        usage: event.usage ?? fold.usage,
      });
    }
  }
}

function groupOf(fold: Fold, isStreaming: boolean, adjacentToPrevious: boolean): SubagentGroup {
  const { background = false, description = "" } = fold;
  // Nobody waits any more for a sub-agent that a finished reply left without an end.
  const status = fold.terminal ?? (isStreaming || background ? fold.live : "cancelled");
  return {
    subagentId: fold.subagentId,
    type: fold.type ?? "",
    description,
    status,
    background,
    depth: fold.depth ?? 1,
    startedAt: fold.startedAt ?? "",
    toolCallCount: fold.finishCount ?? fold.progressCount ?? 0,
    anchorIndex: fold.anchorIndex,
    orphan: !fold.started,
    adjacentToPrevious,
    name: fold.name,
    endedAt: fold.endedAt,
    model: fold.model,
    usage: fold.usage,
    report: fold.report,
    question: isTerminalSubagentStatus(status) ? undefined : fold.question,
    detail: fold.detail ?? (description || undefined),
  };
}

const isAdjacent = (
  previous: Fold | undefined,
  fold: Fold,
  events: readonly MobileAgentEvent[],
): boolean =>
  previous?.started === true &&
  fold.started &&
  events.slice(previous.anchorIndex + 1, fold.anchorIndex).every(isChrome);

const isChrome = ({ type, name }: MobileAgentEvent): boolean =>
  CHROME_EVENT_TYPES.includes(type) ||
  ((type === "tool_use_start" || type === "tool_result") && name === SPAWNING_TOOL);

/** Groups that were started back to back are drawn as one cluster. */
export function clusterAdjacent(groups: readonly SubagentGroup[]): SubagentGroup[][] {
  const clusters: SubagentGroup[][] = [];
  for (const group of groups) {
    const last = clusters.at(-1);
    if (last && group.adjacentToPrevious) last.push(group);
    else clusters.push([group]);
  }
  return clusters;
}

type EventList = readonly MobileAgentEvent[] | null;

export const subagentEventsIn = reduceGrowing<MobileAgentEvent, readonly MobileAgentEvent[]>(
  (found, event) => (subagentIdOf(event) ? [...found, event] : found),
  [],
);

/**
 * Moves what later messages tell about a sub-agent to the message that started it. Lists that lose
 * and gain nothing stay the same objects: this runs over a whole conversation for each new word.
 */
export function mergeSubagentEventLists(lists: readonly EventList[]): readonly EventList[] {
  const homes = new Map<string, number>();
  lists.forEach((events, index) => {
    for (const event of events ? subagentEventsIn(events) : []) {
      const id = subagentIdOf(event);
      if (id && event.type === "subagent_started" && !homes.has(id)) homes.set(id, index);
    }
  });

  const homeOf = (event: MobileAgentEvent) => homes.get(subagentIdOf(event) ?? "");
  const changed = new Map<number, MobileAgentEvent[]>();
  lists.forEach((events, index) => {
    for (const event of events ? subagentEventsIn(events) : []) {
      const home = homeOf(event) ?? index;
      if (home !== index) changed.set(index, []).set(home, []);
    }
  });
  if (changed.size === 0) return lists;

  lists.forEach((events, index) => {
    if (!changed.has(index)) return;
    for (const event of events ?? []) changed.get(homeOf(event) ?? index)?.push(event);
  });
  return lists.map((events, index) => changed.get(index) ?? events);
}

export type Workers = readonly Pick<SubagentGroup, "subagentId" | "type" | "status">[];

/** A reply's sub-agents; null once all have finished. */
export function workersOf(
  events: readonly MobileAgentEvent[],
  isStreaming: boolean,
  entries: readonly SubagentEntry[] = [],
): Workers | null {
  const workers = groupSubagentEvents(events, isStreaming)
    .filter(({ orphan }) => !orphan)
    .map((group) => {
      const { subagentId, type } = group;
      const entry = entries.find(({ id }) => id === subagentId);
      return { subagentId, type, status: resolveSubagentStatus(group, entry) };
    });
  const isLive = workers.some(({ status }) => status === "running" || status === "waiting");
  return isLive ? workers : null;
}

const text = (value: unknown): string | undefined =>
  typeof value === "string" && value !== "" ? value : undefined;

const number = (value: unknown): number | undefined =>
  typeof value === "number" && Number.isFinite(value) ? value : undefined;
