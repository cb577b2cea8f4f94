import {
  IMAGE_MEDIA_TYPES,
  type MobileAgentEvent,
  type MobileImage,
} from "../../../shared/chat-frames.ts";
import { isRecord, textOf } from "../../../shared/records.ts";
import { ASK_USER_QUESTION_TOOL, parseQuestionCardInput } from "../../chat-state/question-card.ts";
import {
  clusterAdjacent,
  groupSubagentEvents,
  isSubagentEvent,
} from "../../chat-state/subagent-groups.ts";
import { terminalText } from "../../chat-state/terminal-text.ts";
import { normalizeTool } from "../../chat-state/tool-names.ts";
import { goesOnFrom } from "../../lib/growing-lists.ts";
import { reuseList } from "../../lib/reuse.ts";
import { groupCrewletSends, isCrewletSend } from "../threads/crewlet-sends.ts";
import type { ToolCall } from "../tools/tool-block.tsx";
import { partOf, type ReplyPart } from "./reply-part.ts";

/** Its key stays the same while the reply grows. */
export type ReplyBlock = { readonly key: string } & ReplyPart;

interface Prose {
  readonly key: string;
  readonly kind: "text" | "thinking";
  readonly text: string;
}

interface OpenCall {
  readonly index: number;
  readonly name: string;
  readonly input: unknown;
}

/** What an agent wrote, in the pieces between which it did something else. */
export function writtenTexts(events: readonly MobileAgentEvent[]): string[] {
  const fold = startFold(events, false);
  events.forEach(fold.add);
  return fold.texts();
}

/**
 * Folds what an agent did into what is shown of it, in the order in which it happened. Of a growing reply it
 * reads only what is new, unless that tells of a sub-agent, whose block may stand anywhere. Blocks that a
 * longer reply leaves as they are stay the same objects.
 */
export function createBlockReader() {
  let known: readonly MobileAgentEvent[] = [];
  let fold: BlockFold | null = null;
  let shown: readonly ReplyBlock[] = [];

  return (events: readonly MobileAgentEvent[], isLive: boolean): readonly ReplyBlock[] => {
    const goesOn =
      fold?.isLive === isLive &&
      goesOnFrom(known, events) &&
      !events.slice(known.length).some(({ type }) => isSubagentEvent(type));
    const from = goesOn ? known.length : 0;
    if (!fold || !goesOn) fold = startFold(events, isLive);
    for (const [index, event] of events.slice(from).entries()) fold.add(event, from + index);
    known = events;
    shown = reuseList(shown, fold.shown(events.at(-1)));
    return shown;
  };
}

type BlockFold = ReturnType<typeof startFold>;

/** Takes the events of a reply one by one. Blocks that were shown are replaced, never changed. */
function startFold(events: readonly MobileAgentEvent[], isLive: boolean) {
  const blocks: ReplyBlock[] = [];
  const openCalls = new Map<string, OpenCall>();
  let hasSends = false;
  const clusters = new Map(
    clusterAdjacent(groupSubagentEvents(events, isLive), events).map((groups) => [
      groups[0]?.anchorIndex,
      groups,
    ]),
  );

  let count = 0;
  const nextKey = (kind: string) => `${kind}-${count++}`;
  const add = (part: ReplyPart, key = nextKey(part.kind)) => {
    blocks.push({ key, ...part });
  };

  /** The words that the next ones go on from, while nothing else stands after them. */
  let prose: Prose | null = null;
  /** Many agents write an empty line before each tool call, which would part the calls. */
  const emptyLines = new Set<ReplyBlock>();
  function addProse(kind: Prose["kind"], text: string): void {
    if (!text) return;
    closeQuestions();
    const before = prose && prose === blocks.at(-1) && prose.kind === kind ? prose : null;
    prose = { key: before?.key ?? nextKey(kind), kind, text: (before?.text ?? "") + text };
    blocks[blocks.length - (before ? 1 : 0)] = prose;
    const isEmpty = (!before || emptyLines.has(before)) && !/\S/.test(text);
    if (isEmpty) emptyLines.add(prose);
  }

  let hasOpenQuestions = false;
  /** An agent writes on only once it has its answer, also if that came from elsewhere. */
  function closeQuestions(): void {
    if (!hasOpenQuestions) return;
    hasOpenQuestions = false;
    for (const [index, block] of blocks.entries()) {
      if (block.kind === "question") {
        blocks[index] = { ...block, isOpen: false, isAnswered: true };
      }
    }
  }

  function startCall(event: MobileAgentEvent): void {
    const toolCallId = textOf(event.id);
    const name = textOf(event.name);
    const { input } = event;
    giveUpCall(toolCallId);
    openCalls.set(toolCallId, { index: blocks.length, name, input });
    const questions = name === ASK_USER_QUESTION_TOOL && parseQuestionCardInput(input);
    if (questions) {
      add({ kind: "questions", toolCallId, questions }, `questions-${toolCallId}`);
    } else {
      add({ kind: "step", toolCallId, name, input, isLive }, nextKey("tool"));
    }
  }

  /** Of two calls with one id the later gets the result. */
  function giveUpCall(toolCallId: string): void {
    const { index = -1, name = "", input } = openCalls.get(toolCallId) ?? {};
    const block = blocks[index];
    if (block?.kind !== "step") return;
    const call = { toolCallId, name, input, result: "", isError: false, isRunning: true };
    blocks[index] = { key: block.key, kind: "tool", call };
  }

  function endCall(event: MobileAgentEvent): void {
    const toolCallId = textOf(event.id);
    const start = openCalls.get(toolCallId);
    const started = start && blocks[start.index];
    openCalls.delete(toolCallId);
    prose = null;
    const isError = event.isError === true;
    // Its answers come with the user's next message.
    if (started?.kind === "questions" && !isError) return;
    const call = finishedCall(event, start?.name || textOf(event.name), start?.input);
    hasSends ||= isCrewletSend(call);
    if (started) blocks[start.index] = { key: started.key, kind: "tool", call };
    else add({ kind: "tool", call });
  }

  /** A retry speaks for the error before it, whatever the agent has written since. */
  function dropRetriedError(): void {
    const last = blocks.at(-1)?.kind;
    const index = blocks.length - (last === "text" || last === "thinking" ? 2 : 1);
    if (blocks[index]?.kind === "error") blocks.splice(index, 1);
  }

  return {
    isLive,

    add(event: MobileAgentEvent, index: number): void {
      const { type } = event;
      if (type === "text_delta") addProse("text", textOf(event.text));
      else if (type === "thinking_delta") addProse("thinking", textOf(event.text));
      else if (type === "tool_use_start") startCall(event);
      else if (type === "tool_result") endCall(event);
      else if (isSubagentEvent(type)) {
        const groups = clusters.get(index);
        if (groups)
          add(
            { kind: "subagents", groups, isStreaming: isLive },
            `subagents-${groups[0]?.subagentId}`,
          );
      } else {
        if (type === "agent_retry") dropRetriedError();
        const asks = type === "question";
        hasOpenQuestions ||= asks;
        const part = partOf(event, asks && isLive);
        if (part) add(part);
      }
    },

    texts: (): string[] => blocks.flatMap((block) => (block.kind === "text" ? [block.text] : [])),

    /** What stands at the end of a live reply is still going on. */
    shown(end: MobileAgentEvent | undefined): ReplyBlock[] {
      const hidesLines = emptyLines.size > 0 && blocks.length > 1;
      const seen = hidesLines ? blocks.filter((block) => !emptyLines.has(block)) : [...blocks];
      const shown = hasSends ? groupCrewletSends(seen) : seen;
      const last = shown.at(-1);
      if (!isLive || !last) return shown;
      const retry = end?.type === "agent_retry" && partOf(end, true);
      if (retry) shown[shown.length - 1] = { key: last.key, ...retry };
      if (last.kind === "text") shown[shown.length - 1] = { ...last, isGrowing: true };
      return shown;
    },
  };
}

const finishedCalls = new WeakMap<MobileAgentEvent, ToolCall>();

/** The very same record for the same call: a reply may hold a thousand, and is read again at its end. */
function finishedCall(event: MobileAgentEvent, name: string, input: unknown): ToolCall {
  const known = finishedCalls.get(event);
  if (known?.name === name && known.input === input) return known;
  const call = {
    toolCallId: textOf(event.id),
    name,
    input,
    // A file's text is no terminal's.
    result:
      normalizeTool(name) === "read" ? textOf(event.content) : terminalText(textOf(event.content)),
    isError: event.isError === true,
    details: event.details,
    images: Array.isArray(event.images) ? event.images.filter(isImage) : [],
  };
  finishedCalls.set(event, call);
  return call;
}

/** A connector may send a drawing too: some keep the browser busy for ever. */
const isImage = (image: unknown): image is MobileImage =>
  isRecord(image) &&
  IMAGE_MEDIA_TYPES.some((type) => type === image.mediaType) &&
  typeof image.data === "string";
