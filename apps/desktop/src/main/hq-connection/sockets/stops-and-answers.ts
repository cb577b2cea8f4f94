import type { AnswerFrame, CancelFrame } from "../../../shared/chat-commands.ts";

/** Stops and answers that no socket delivered. */
export interface UndeliveredCommands {
  readonly cancels: ReadonlySet<string>;
  readonly answers: readonly AnswerFrame[];
}

/** Whether the frame went out. */
type Write = (frame: CancelFrame | AnswerFrame) => boolean;

/**
 * What a conversation's runs were told while they ran. The HQ acknowledges none of it, and may refuse
 * it by the run's id alone, so all of it is known until the run ends.
 */
export function createStopsAndAnswers(carried: UndeliveredCommands | undefined) {
  const cancels = new Set(carried?.cancels);
  const answers = new Map<AnswerFrame, "waiting" | "written" | "settled">();
  for (const answer of carried?.answers ?? []) answers.set(answer, "waiting");

  const answersThat = (state: "waiting" | "written"): AnswerFrame[] =>
    [...answers].flatMap(([answer, its]) => (its === state ? [answer] : []));

  function writeAnswers(write: Write): boolean {
    return answersThat("waiting").every((answer) => {
      const isOut = write(answer);
      if (isOut) answers.set(answer, "written");
      return isOut;
    });
  }

  return {
    cancel: (runId: string) => void cancels.add(runId),
    answer: (frame: AnswerFrame) => void answers.set(frame, "waiting"),

    /** Each answer once. */
    writeAnswers,
    /** For a new socket: the stops again too. Ends with the first that can't go out. */
    writeAll: (write: Write): boolean =>
      [...cancels].every((id) => write({ type: "cancel", id })) && writeAnswers(write),

    concern: (runId: string): boolean =>
      cancels.has(runId) || answers.keys().some(({ id }) => id === runId),

    /** Answers of which nobody knows yet whether they have arrived. */
    unconfirmed: () => answersThat("written"),
    /** Whether it was unconfirmed until now. */
    giveUp(answer: AnswerFrame): boolean {
      const isLost = answers.get(answer) === "written";
      if (isLost) answers.set(answer, "settled");
      return isLost;
    },
    /** The run has gone on, or is read anew: either shows what became of them. */
    settleAnswers(): void {
      for (const answer of answersThat("written")) answers.set(answer, "settled");
    },

    forgetRuns(isOver: (runId: string) => boolean): void {
      for (const runId of cancels) if (isOver(runId)) cancels.delete(runId);
      for (const answer of answers.keys()) if (isOver(answer.id)) answers.delete(answer);
    },

    undelivered: (): UndeliveredCommands => ({ cancels, answers: answersThat("waiting") }),
  };
}
