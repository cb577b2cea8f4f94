import type { CommandIssue } from "../../../shared/conversations.ts";

/** What a page told about a stop or an answer, to recognise its refusal by. */
export type CommandContext = Omit<CommandIssue, "ambiguousCorrelation" | "apiError">;

/**
 * Stops and answers on their way. The HQ never acknowledges them and refuses them by their run
 * alone, so each is kept with the subscription attempt under which its refusal still counts.
 */
export interface CommandDispatches {
  add(context: CommandContext, attempt: number): void;
  /** A new subscription: what concerns the running turn goes on under it. */
  rebase(conversationId: string, activeTurnId: string | null, attempt: number): void;
  forget(conversationId: string): void;
  /** Of a run, or of one of its questions where the refusal names it. */
  takeRefused(
    conversationId: string,
    refusal: { readonly runId: string; readonly questionId: unknown },
    attempt: number,
  ): readonly CommandContext[];
}

interface CommandDispatch {
  readonly context: CommandContext;
  readonly attempt: number;
}

export function createCommandDispatches(): CommandDispatches {
  const dispatches = new Map<string, readonly CommandDispatch[]>();
  const of = (conversationId: string) => dispatches.get(conversationId) ?? [];
  return {
    add(context, attempt) {
      const { id } = context.conversation;
      dispatches.set(id, [...of(id), { context, attempt }]);
    },
    rebase(id, activeTurnId, attempt) {
      const remaining = of(id).filter(({ context }) => context.commandId === activeTurnId);
      dispatches.set(
        id,
        remaining.map(({ context }) => ({ context, attempt })),
      );
    },
    forget: (id) => dispatches.delete(id),
    takeRefused(id, { runId, questionId }, attempt) {
      const isRefused = ({ context, attempt: ofDispatch }: CommandDispatch) =>
        context.commandId === runId &&
        ofDispatch === attempt &&
        (questionId === undefined || context.questionId === questionId);
      const refused = of(id).filter(isRefused);
      dispatches.set(
        id,
        of(id).filter((each) => !isRefused(each)),
      );
      return refused.map(({ context }) => context);
    },
  };
}
