import { randomUUID } from "node:crypto";
import type { RunError } from "../chat/turns.ts";
import type { Stage } from "./stage.ts";
import type { Question, Step, ToolCall } from "./steps.ts";

const WORDS_PER_SECOND = 25;
const TOOL_SECONDS = 0.4;

/** The scripted provider failed: the run ends with this error. */
export class RunFailure extends Error {
  override readonly name = "RunFailure";
  readonly failure: RunError;

  constructor(failure: RunError) {
    super(failure.error);
    this.failure = failure;
  }
}

/** Plays a whole reply; its last event counts what it used. */
export async function playReply(stage: Stage, steps: readonly Step[]): Promise<void> {
  let text = "";
  const listening: Stage = {
    ...stage,
    emit(event) {
      stage.emit(event);
      if (event.type === "text_delta") text += event.text;
    },
    nextSteer() {
      const steer = stage.nextSteer();
      if (steer !== null) text = "";
      return steer;
    },
  };
  for (const step of steps) {
    await play(listening, step);
    await takeSteers(listening);
  }
  const outputTokens = Math.ceil(text.length / 4) + 12;
  const usage = { inputTokens: 1800, outputTokens, cacheReadTokens: 9200, cacheWriteTokens: 0 };
  stage.emit({ type: "response", content: text, usage });
}

async function takeSteers(stage: Stage): Promise<void> {
  for (let steer = stage.nextSteer(); steer !== null; steer = stage.nextSteer()) {
    const words = steer.trim() && `: “${steer}”`;
    await say(stage, `Got it, I'll keep that in mind${words}.\n\n`);
  }
}

async function play(stage: Stage, step: Step): Promise<void> {
  if ("say" in step) return say(stage, step.say, step.wordsPerSecond);
  if ("think" in step) return stream(stage, "thinking_delta", step.think, WORDS_PER_SECOND * 2);
  if ("event" in step) return stage.emit(step.event);
  if ("tool" in step) return callTool(stage, step.tool);
  if ("waitMs" in step) return stage.wait(step.waitMs);
  if ("ask" in step) return ask(stage, step.ask);
  if ("notice" in step) return stage.notice(step.notice);
  if ("arrive" in step) return stage.arrive(step.arrive);
  if ("browser" in step) return stage.browser(step.browser);
  if ("fail" in step) throw new RunFailure(step.fail);
  if ("act" in step) {
    for (const next of await step.act(stage.scene)) await play(stage, next);
  } else if ("subagents" in step) {
    await Promise.all(step.subagents.map(stage.subagent));
  } else if ("closeSocket" in step) {
    stage.closeSockets(step.closeSocket.code, step.closeSocket.reason ?? "");
  }
}

const say = (stage: Stage, text: string, wordsPerSecond = WORDS_PER_SECOND) =>
  stream(stage, "text_delta", text, wordsPerSecond);

/** Word by word, by the clock: a timer that fires late is made up for. */
async function stream(stage: Stage, type: string, text: string, wordsPerSecond: number) {
  const started = stage.now();
  for (const [index, word] of (text.match(/\S*\s*/g) ?? []).filter(Boolean).entries()) {
    await stage.wait(started + (index * 1000) / wordsPerSecond - stage.now());
    stage.emit({ type, text: word });
  }
}

async function callTool(stage: Stage, tool: ToolCall): Promise<void> {
  const { name, input, result, isError = false, details, images, seconds = TOOL_SECONDS } = tool;
  const id = tool.id ?? `call-${randomUUID()}`;
  stage.emit({ type: "tool_use_start", id, name, input });
  const stopped = await stage.step(seconds * 1000);
  const outcome = stopped
    ? { content: "Stopped by the user.", isError: true }
    : { content: result, isError, details, images };
  stage.emit({ type: "tool_result", id, name, ...outcome });
}

async function ask(stage: Stage, { question, options }: Question): Promise<void> {
  const id = `question-${randomUUID()}`;
  stage.emit({ type: "question", id, question, options });
  const answer = await stage.answer(id, question);
  await say(stage, `You chose “${answer}”.\n\n`);
}
