import type { Step } from "../steps.ts";

export interface Scenario {
  /** What the user types; numbers may follow it where `steps` takes them. */
  readonly command: string;
  readonly about: string;
  readonly steps:
    | readonly Step[]
    | ((...numbers: number[]) => readonly Step[])
    /** For a command that words follow. It is asked more than once, so it changes nothing itself. */
    | { read(words: string, conversationId: string): readonly Step[] };
}
