/** Why the HQ skipped a run of a routine. */
export const SKIP_WORDS: ReadonlyMap<string | undefined, string> = new Map([
  ["budget", "limit reached"],
  ["hq_off", "HQ was off"],
  ["agent_disabled", "agent was off"],
  ["chat_busy_timeout", "chat was busy"],
]);
