import type { Step } from "../steps.ts";

export interface Scenario {
  /** What the user types. */
  readonly command: string;
  /** What may follow it, as in "<seconds>". */
  readonly takes?: string;
  readonly about: string;
  readonly steps:
    | readonly Step[]
    | ((...numbers: number[]) => readonly Step[])
    /** For a command that words follow. It is asked more than once, so it changes nothing itself. */
    | { read(words: string, conversationId: string): readonly Step[] };
}
