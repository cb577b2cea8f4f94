import { accepted, bootstrap, event, storedRun, word } from "../testing/fixtures.ts";
import { chatHarness } from "./testing/harness.ts";

/**
 * Streams one long reply into conversations of different lengths, five words for each animation
 * frame. A page holds 100 messages, and more only as its reader scrolls up: a word must stay cheap then.
 */
const WORDS = 10_000;
const WORDS_PER_FRAME = 5;

async function stream(messages: number): Promise<number[]> {
  const chat = chatHarness();
  chat.hq.bootstrap = bootstrap({
    messages: Array.from({ length: messages / 2 }, (_, run) =>
      storedRun(`old-${run}`, run * 2),
    ).flat(),
  });
  await chat.openChat();
  await chat.get().applyFrame(accepted("reply", 1));

  const times: number[] = [];
  let start = performance.now();
  for (let seq = 2; seq < WORDS + 2; seq += 1) {
    void chat.get().applyFrame(event("reply", seq, word("word ")));
    if (seq % WORDS_PER_FRAME === 0) chat.drawNow();
    if ((seq - 1) % (WORDS / 5) === 0) {
      times.push(performance.now() - start);
      start = performance.now();
    }
  }
  return times;
}

await stream(10_000); // Warms the compiler up and lets the memory grow.
console.log(`µs for a word of one reply of ${WORDS} words, fifth by fifth`);
for (const messages of [100, 1_000, 5_000]) {
  const times = await stream(messages);
  const perWord = times.map((ms) => ((ms * 1000) / (WORDS / 5)).toFixed(1).padStart(6));
  console.log(`${String(messages).padStart(6)} messages before it: ${perWord.join(" ")}`);
}
