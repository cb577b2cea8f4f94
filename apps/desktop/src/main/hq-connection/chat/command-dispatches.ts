import type { CommandIssue } from "../../../shared/conversations.ts";

/** What a page told about a stop or an answer, to recognise its refusal by. */
export type CommandContext = Omit<CommandIssue, "ambiguousCorrelation" | "apiError">;

/**
 * Stops and answers on their way. The HQ never acknowledges them, and may refuse them by their run
 * alone.
 */
export interface CommandDispatches {
  add(context: CommandContext): void;
  /** What concerns another run than the active one is over. */
  keepOnly(conversationId: string, activeTurnId: string | null): void;
  forget(conversationId: string): void;
  /** Of a run, or of one of its questions where the refusal names it. */
  takeRefused(
    conversationId: string,
    runId: string,
    questionId: unknown,
  ): readonly CommandContext[];
}

export function createCommandDispatches(): CommandDispatches {
  const dispatches = new Map<string, readonly CommandContext[]>();
  const of = (conversationId: string) => dispatches.get(conversationId) ?? [];
  return {
    add(context) {
      const { id } = context.conversation;
      dispatches.set(id, [...of(id), context]);
    },
    keepOnly(id, activeTurnId) {
      dispatches.set(
        id,
        of(id).filter(({ commandId }) => commandId === activeTurnId),
      );
    },
    forget: (id) => dispatches.delete(id),
    takeRefused(id, runId, questionId) {
      const isRefused = (context: CommandContext) =>
        context.commandId === runId &&
        (questionId === undefined || context.questionId === questionId);
      const refused = of(id).filter(isRefused);
      dispatches.set(
        id,
        of(id).filter((context) => !isRefused(context)),
      );
      return refused;
    },
  };
}
