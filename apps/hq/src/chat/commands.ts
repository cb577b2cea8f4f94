/*
 * Carries out a client's command on one conversation and starts the run that may come out of it.
 * `run` reads the frame, answers a repeated id from the store, lets the script refuse a message,
 * and then applies the command inside one `log.change`. There the queue or `beginRun` adds frames
 * to the draft, and the command is recorded with the number of the frame that acknowledges it. An
 * error thrown while applying therefore leaves no record, and the runner starts only after the
 * change has returned.
 */
import { createHash } from "node:crypto";
import {
  type MessageFrame,
  type PromiseCommandFrame,
  promiseCommand,
} from "@orvanta/desktop/shared/chat-commands.ts";
import type { MobileSequencedFrame } from "@orvanta/desktop/shared/chat-frames.ts";
import type { HqConversationSummary } from "@orvanta/desktop/shared/conversations.ts";
import { readAs } from "@orvanta/desktop/shared/reader.ts";
import type { Runner } from "../agent/runner.ts";
import type { Script } from "../agent/script.ts";
import { conflict, Failure, invalid } from "../failure.ts";
import type { AgentStore } from "../store/agent-store.ts";
import type { ConversationStore } from "../store/conversation-store.ts";
import type { ConversationDraft, ConversationLog } from "./conversation-log.ts";
import { deliveryKind } from "./delivery-kind.ts";
import type { InputQueue } from "./input-queue.ts";
import { beginRun, postNotice, type Turn } from "./turns.ts";

export type Commands = ReturnType<typeof createCommands>;

/** The commands that a conversation acknowledges with a frame of its own stream. */
export function createCommands(dependencies: {
  readonly store: ConversationStore;
  readonly log: ConversationLog;
  readonly agents: AgentStore;
  readonly queue: InputQueue;
  readonly runner: Runner;
  readonly script: Script;
  /** Whether the HQ decides how a message reaches the running reply. */
  readonly routes: () => boolean;
}) {
  const { store, log, agents, queue, runner, script, routes } = dependencies;

  // The agent is looked up before the status, so a conversation whose agent is gone reports that,
  // even when it is archived as well. Editing and removing follow-ups don't pass through here.
  const assertWritable = ({ agentId, status }: HqConversationSummary) => {
    const agent = agents.find(agentId);
    if (!agent) throw invalid("The agent of this conversation was removed.");
    if (status === "archived") throw invalid("This conversation is archived.");
    if (agent.status === "disabled") throw invalid("The agent of this conversation is disabled.");
  };

  /** A run whose tools already changed something must not do it again. */
  const assertSafeRetry = (conversationId: string, runId: string) => {
    // `none` is the one recorded effect that lets a retry through. A run without a recorded
    // failure passes too.
    const failure = store.runFailure(conversationId, runId);
    if (!failure || failure.toolEffects === "none") return;
    throw new Failure("validation_failed", "Some actions may already have completed.", {
      details: { reason: "unsafe_retry" },
    });
  };

  /** The same card may be answered from another device before that has heard of the first answer. */
  const assertUnanswered = ({ conversationId, questionAnswers, retryOf }: MessageFrame) => {
    // A retry passes even when its card is no longer among the open questions.
    if (!questionAnswers || retryOf) return;
    // `questions()` isn't limited to a conversation, hence the comparison of ids. The card counts
    // as open only if an assistant message of this conversation holds an event with the id of the
    // tool call.
    const isAsked = store
      .questions()
      .some(
        ({ message: { conversationId: id, content } }) =>
          id === conversationId &&
          content.type === "assistant" &&
          content.events.some((event) => event.id === questionAnswers.toolCallId),
      );
    if (!isAsked) throw conflict("These questions were already answered.");
  };

  /** A scenario can refuse a message; its notices then tell why in the chat. */
  const assertNotRefused = (frame: MessageFrame) => {
    // Only the first step can refuse. Of the steps after it, the notices are posted and the others
    // are ignored.
    const [first, ...rest] = script(turnOf(frame), frame.conversationId);
    if (!first || !("refuse" in first)) return;
    // This change is complete before the throw below. Thrown inside it, the failure would undo the
    // notices.
    log.change(frame.conversationId, (draft) => {
      for (const step of rest) if ("notice" in step) postNotice(draft, step.notice);
      if (rest.length > 0) draft.announce();
    });
    const { code, error, ...more } = first.refuse;
    throw new Failure(code, error, more);
  };

  /** Gives what has to start once the change is kept. */
  const apply = (draft: ConversationDraft, frame: PromiseCommandFrame) => {
    // Taken once, before anything is patched: each patch makes a new summary object, so the checks
    // below judge the state that the command found.
    const { summary } = draft;
    switch (frame.type) {
      case "message": {
        assertWritable(summary);
        assertUnanswered(frame);
        // A message never waits. Input meant for a running reply comes as `enqueue_input` instead.
        if (summary.status === "running") {
          throw new Failure("conversation_busy", "A reply is already running.", {
            retryable: true,
          });
        }
        if (frame.retryOf) assertSafeRetry(summary.id, frame.retryOf);
        const turn = turnOf(frame);
        return { seq: beginRun(draft, turn), turn };
      }
      case "enqueue_input": {
        assertWritable(summary);
        const kind = deliveryKind(frame, summary.activeTurnId, routes());
        // The order of the two fields matters: the input is stored first, so an idle conversation
        // can deliver it at once. `deliverNext` takes the first that waits, which may be an older
        // one. The number stays that of the `input_accepted` frame.
        return { seq: queue.enqueue(draft, frame, kind), turn: queue.deliverNext(draft) };
      }
      case "edit_follow_up":
        return { seq: queue.edit(draft, frame), turn: null };
      case "remove_follow_up":
        return { seq: queue.remove(draft, frame), turn: null };
      case "resume_follow_ups":
        assertWritable(summary);
        // `resume` has to come first, because `deliverNext` gives null while the queue is paused.
        return { seq: queue.resume(draft, frame), turn: queue.deliverNext(draft) };
    }
  };

  return {
    /**
     * Runs a command once. A repeat gives the frame that acknowledged it the first time; the first
     * acknowledgement reaches every follower of the conversation by itself.
     */
    run(command: PromiseCommandFrame): MobileSequencedFrame | undefined {
      const frame = readAs("chat command", command, promiseCommand);
      if (!frame) throw invalid("The HQ doesn't understand this command.");
      const { conversationId, id } = frame;
      // Covers the whole frame, so the same id with one changed character in `text` counts as
      // another command and is refused below.
      const content = createHash("sha256").update(JSON.stringify(frame)).digest("base64");
      const known = store.command(conversationId, id);
      if (known) {
        if (known.content === content) return known.frame;
        throw invalid("This command id was used for something else.");
      }
      // Stands after the lookup, so a repeat of an accepted message isn't put to the script again,
      // and outside the change below, because it makes a change of its own.
      if (frame.type === "message") assertNotRefused(frame);
      const { turn } = log.change(conversationId, (draft) => {
        const done = apply(draft, frame);
        store.addCommand(conversationId, id, content, done.seq);
        return done;
      });
      // Not awaited: the command is done once its change is kept. Followers have been handed the
      // frames by then.
      if (turn) void runner.start(conversationId, turn);
      return undefined;
    },
  };
}

/**
 * The command's id becomes the run's id, so a later `retryOf` finds the failure of a run that a
 * message began by that message's id.
 */
function turnOf({ id, text, images, questionAnswers, retryOf }: MessageFrame): Turn {
  return {
    runId: id,
    text,
    images,
    questionAnswers,
    news: { origin: "user", retryOf },
  };
}
