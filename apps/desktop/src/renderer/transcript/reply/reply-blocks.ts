import type { MobileAgentEvent, MobileImage } from "../../../shared/chat-frames.ts";
import { isRecord } from "../../../shared/records.ts";
import { ASK_USER_QUESTION_TOOL, parseQuestionCardInput } from "../../chat-state/question-card.ts";
import {
  clusterAdjacent,
  groupSubagentEvents,
  isSubagentEvent,
} from "../../chat-state/subagent-groups.ts";
import { terminalText } from "../../chat-state/terminal-text.ts";
import { normalizeTool } from "../../chat-state/tool-names.ts";
import { memoByIdentity } from "../../lib/memo.ts";
import { groupCrewletSends } from "../threads/crewlet-sends.ts";
import type { ToolCall } from "../tools/tool-block.tsx";
import { partOf, type ReplyPart, textOf } from "./reply-part.ts";

/** Its key stays the same while the reply grows. */
export type ReplyBlock = { readonly key: string } & ReplyPart;

interface Prose {
  readonly key: string;
  readonly kind: "text" | "thinking";
  text: string;
}

interface OpenCall {
  readonly index: number;
  readonly name: string;
  readonly input: string;
}

/** Folds what an agent did into what is shown of it, in the order in which it happened. */
export function replyBlocks(events: readonly MobileAgentEvent[], isLive: boolean): ReplyBlock[] {
  const blocks: ReplyBlock[] = [];
  const openCalls = new Map<string, OpenCall>();
  const clusters = new Map(
    clusterAdjacent(groupSubagentEvents(events, isLive)).map((groups) => [
      groups[0]?.anchorIndex,
      groups,
    ]),
  );

  let count = 0;
  const nextKey = (kind: string) => `${kind}-${count++}`;
  const add = (part: ReplyPart, key = nextKey(part.kind)) => {
    blocks.push({ key, ...part });
  };

  /** The words of a run are joined in place: there are thousands of them. */
  let prose: Prose | null = null;
  function addProse(kind: Prose["kind"], text: string): void {
    if (prose && prose === blocks.at(-1) && prose.kind === kind) prose.text += text;
    else if (text) {
      prose = { key: nextKey(kind), kind, text };
      blocks.push(prose);
    }
  }

  function startCall(event: MobileAgentEvent): void {
    const toolCallId = textOf(event.id);
    const name = textOf(event.name);
    const input = inputText(event.input);
    openCalls.set(toolCallId, { index: blocks.length, name, input });
    const questions = name === ASK_USER_QUESTION_TOOL && parseQuestionCardInput(event.input);
    if (questions) {
      add({ kind: "questions", toolCallId, questions }, `questions-${toolCallId}`);
    } else {
      const call = { toolCallId, name, input, result: "", isError: false, isRunning: true };
      add({ kind: "tool", call });
    }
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
    const call = finishedCall(event, start?.name || textOf(event.name), start?.input ?? "");
    if (started) blocks[start.index] = { key: started.key, kind: "tool", call };
    else add({ kind: "tool", call });
  }

  /** A retry speaks for the error before it, whatever the agent has written since. */
  function dropRetriedError(): void {
    const last = blocks.at(-1)?.kind;
    const index = blocks.length - (last === "text" || last === "thinking" ? 2 : 1);
    if (blocks[index]?.kind === "error") blocks.splice(index, 1);
  }

  events.forEach((event, index) => {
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
      const part = partOf(event, isLive && index === events.length - 1);
      if (part) add(part);
    }
  });

  const last = blocks.at(-1);
  if (isLive && last?.kind === "text") blocks[blocks.length - 1] = { ...last, isGrowing: true };
  for (const [toolCallId, { index, name, input }] of openCalls) {
    const block = blocks[index];
    if (block?.kind === "tool") {
      blocks[index] = { key: block.key, kind: "step", toolCallId, name, input, isLive };
    }
  }
  return groupCrewletSends(blocks);
}

const finishedCalls = new WeakMap<MobileAgentEvent, ToolCall>();

/** The very same record for the same call: a reply may hold a thousand, and is read for every word. */
function finishedCall(event: MobileAgentEvent, name: string, input: string): ToolCall {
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

const isImage = (image: unknown): image is MobileImage =>
  isRecord(image) && typeof image.mediaType === "string" && typeof image.data === "string";

/** A long file may stand in a call's input: it isn't written out anew for every word. */
const jsonOf = memoByIdentity((input: object) => JSON.stringify(input));

const inputText = (input: unknown): string =>
  typeof input === "object" && input !== null ? jsonOf(input) : "";
