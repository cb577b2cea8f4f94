import type { Turn } from "../chat/turns.ts";
import type { Step } from "./steps.ts";

/** What the agent does with a message. */
export function scriptFor(turn: Turn): readonly Step[] {
  return [
    {
      say: `You wrote: “${turn.text}”. This is a development HQ, so a script answers here instead of a model.`,
    },
    {
      event: {
        type: "response",
        content: "",
        usage: { inputTokens: 1200, outputTokens: 40, cacheReadTokens: 0, cacheWriteTokens: 0 },
      },
    },
  ];
}
