import type { MobileAgentEvent } from "../../shared/chat-frames.ts";
import type { SubagentEntry } from "../../shared/conversations.ts";
import { textOf } from "../../shared/records.ts";
import { reduceGrowing } from "../lib/growing-lists.ts";

const TERMINAL_STATUSES = ["done", "failed", "cancelled", "interrupted", "max_turns"] as const;
type TerminalStatus = (typeof TERMINAL_STATUSES)[number];
export type SubagentStatus = "running" | "waiting" | TerminalStatus;

/** One sub-agent, as the events of the reply that started it tell of it. */
export interface SubagentGroup {
  readonly subagentId: string;
  readonly type: string;
  readonly name: string | undefined;
  readonly description: string;
  readonly status: SubagentStatus;
  readonly startedAt: string;
  readonly endedAt: string | undefined;
  readonly toolCallCount: number;
  /** Where in the event list the group is drawn. */
  readonly anchorIndex: number;
  /** The list doesn't hold its start. */
  readonly orphan: boolean;
  readonly model: string | undefined;
  readonly usage: unknown;
  readonly report: string;
  readonly question: string | undefined;
  readonly detail: string;
}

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

const subagentIdOf = (event: MobileAgentEvent): string =>
  FOLDED_EVENT_TYPES.includes(event.type) ? textOf(event.subagentId) : "";

/** The sub-agents of one event list, in the order in which they are drawn. */
export function groupSubagentEvents(
  events: readonly MobileAgentEvent[],
  isStreaming: boolean,
): SubagentGroup[] {
  const eventsById = Map.groupBy(events, subagentIdOf);
  eventsById.delete("");
  return [...eventsById]
    .map(([subagentId, own]) => groupOf(subagentId, own, events, isStreaming))
    .toSorted((a, b) => a.anchorIndex - b.anchorIndex);
}

function groupOf(
  subagentId: string,
  own: readonly MobileAgentEvent[],
  events: readonly MobileAgentEvent[],
  isStreaming: boolean,
): SubagentGroup {
  const start = own.find(({ type }) => type === "subagent_started");
  const progress = own.findLast(({ type }) => type === "subagent_progress");
  const end = own.findLast(({ type }) => type === "subagent_finished");
  /** A later event may leave out what is known. */
  const last = (field: string) => own.map((event) => textOf(event[field])).findLast(Boolean);
  const counts = own.map(({ toolCallCount }) => toolCallCount);

  const isAwaited = isStreaming || own.some(({ background }) => background === true);
  const status = end ? outcomeOf(end) : isAwaited ? liveStatusOf(progress) : "cancelled";
  const question = textOf(progress?.question) || undefined;
  const description = last("description") ?? "";
  return {
    subagentId,
    type: last("subagentType") ?? "",
    name: last("name"),
    description,
    status,
    startedAt: last("startedAt") ?? "",
    endedAt: last("endedAt"),
    toolCallCount: counts.findLast((count) => typeof count === "number") ?? 0,
    anchorIndex: events.findIndex((event) => event === (start ?? own[0])),
    orphan: !start,
    model: last("model"),
    usage: end?.usage,
    report: textOf(end?.report),
    question: isTerminalSubagentStatus(status) ? undefined : question,
    detail: question ?? last("detail") ?? description,
  };
}

function outcomeOf({ status }: MobileAgentEvent): SubagentStatus {
  const told = textOf(status);
  return isTerminalSubagentStatus(told) ? told : "done";
}

const liveStatusOf = (progress: MobileAgentEvent | undefined): SubagentStatus =>
  progress?.status === "waiting_input" ? "waiting" : "running";

/** Groups that were started back to back are drawn as one cluster. */
export function clusterAdjacent(
  groups: readonly SubagentGroup[],
  events: readonly MobileAgentEvent[],
): SubagentGroup[][] {
  const clusters: SubagentGroup[][] = [];
  for (const group of groups) {
    const cluster = clusters.at(-1);
    const before = cluster?.at(-1);
    const isAdjacent =
      before?.orphan === false &&
      !group.orphan &&
      events.slice(before.anchorIndex + 1, group.anchorIndex).every(isChrome);
    if (cluster && isAdjacent) cluster.push(group);
    else clusters.push([group]);
  }
  return clusters;
}

const isChrome = ({ type, name }: MobileAgentEvent): boolean =>
  CHROME_EVENT_TYPES.includes(type) ||
  ((type === "tool_use_start" || type === "tool_result") && name === SPAWNING_TOOL);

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
  const told = lists.flatMap((events, place) =>
    (events ? subagentEventsIn(events) : []).map((event) => ({ event, place })),
  );
  const starts = told.filter(({ event }) => event.type === "subagent_started").toReversed();
  const homes = new Map(starts.map(({ event, place }) => [subagentIdOf(event), place]));
  const homeOf = (event: MobileAgentEvent) => homes.get(subagentIdOf(event));
  const strays = told.filter(({ event, place }) => (homeOf(event) ?? place) !== place);
  if (strays.length === 0) return lists;

  const moved = new Set(strays.map(({ event }) => event));
  const changed = new Set(strays.flatMap(({ event, place }) => [place, homeOf(event)]));
  return lists.map((events, place) => {
    if (!events || !changed.has(place)) return events;
    const coming = [...moved].filter((event) => homeOf(event) === place);
    return [...events.filter((event) => !moved.has(event)), ...coming];
  });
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
