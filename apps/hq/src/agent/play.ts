import { randomUUID } from "node:crypto";
import type { RunError } from "../chat/turns.ts";
import type { Stage } from "./stage.ts";
import type { Step, ToolCall } from "./steps.ts";

const WORDS_PER_SECOND = 25;

/** The scripted provider failed: the run ends with this error. */
export class RunFailure extends Error {
  override readonly name = "RunFailure";
  readonly failure: RunError;

  constructor(failure: RunError) {
    super(failure.error);
    this.failure = failure;
  }
}

export async function play(stage: Stage, steps: readonly Step[]): Promise<void> {
  for (const step of steps) {
    await playStep(stage, step);
    await takeSteers(stage);
  }
}

async function takeSteers(stage: Stage): Promise<void> {
  for (let steer = stage.nextSteer(); steer !== null; steer = stage.nextSteer()) {
    await say(stage, `Understood, I take that in: “${steer}”. `);
  }
}

async function playStep(stage: Stage, step: Step): Promise<void> {
  if ("say" in step) return say(stage, step.say, step.wordsPerSecond);
  if ("think" in step) return stream(stage, "thinking_delta", step.think, WORDS_PER_SECOND * 2);
  if ("event" in step) return stage.emit(step.event);
  if ("tool" in step) return callTool(stage, step.tool);
  if ("waitMs" in step) return stage.wait(step.waitMs);
  if ("ask" in step) return ask(stage, step.ask);
  if ("subagent" in step) return stage.subagent(step.subagent);
  if ("together" in step) {
    await Promise.all(step.together.map((task) => stage.subagent(task)));
    return;
  }
  if ("closeSocket" in step) {
    return stage.closeSockets(step.closeSocket.code, step.closeSocket.reason ?? "");
  }
  if ("fail" in step) throw new RunFailure(step.fail);
}

const say = (stage: Stage, text: string, wordsPerSecond = WORDS_PER_SECOND) =>
  stream(stage, "text_delta", text, wordsPerSecond);

/** Word by word, by the clock: a timer that fires late is made up for. */
async function stream(stage: Stage, type: string, text: string, wordsPerSecond: number) {
  const words = text.match(/\s*\S+\s*?(?=\s|$)|\s+$/g) ?? [];
  const started = performance.now();
  for (const [index, word] of words.entries()) {
    const due = started + (index * 1000) / wordsPerSecond;
    if (due > performance.now()) await stage.wait(due - performance.now());
    stage.emit({ type, text: word });
  }
}

async function callTool(stage: Stage, tool: ToolCall): Promise<void> {
  const { name, input, result, isError = false, details, images, seconds = 0.4 } = tool;
  const id = `call-${randomUUID()}`;
  stage.emit({ type: "tool_use_start", id, name, input });
  const stopped = await stage.step(seconds * 1000);
  stage.emit({
    type: "tool_result",
    id,
    name,
    content: stopped ? "Stopped by the user." : result,
    isError: stopped || isError,
    ...(details && !stopped ? { details } : {}),
    ...(images && !stopped ? { images } : {}),
  });
}

async function ask(
  stage: Stage,
  { question, options }: { question: string; options?: readonly string[] },
) {
  const id = `question-${randomUUID()}`;
  stage.emit({ type: "question", id, question, ...(options ? { options } : {}) });
  const answer = await stage.answer(id, question);
  await say(stage, `You chose “${answer}”. `);
}
