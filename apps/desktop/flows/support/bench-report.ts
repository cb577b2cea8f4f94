import { appendFileSync } from "node:fs";

/** Adds rows to the table that `npm run bench` prints. */
export function report(rows: readonly [what: string, measured: string, goal: string][]): void {
  const lines = rows.map((row) => `${JSON.stringify(row)}\n`).join("");
  const { BENCH_RESULTS } = process.env;
  if (BENCH_RESULTS) appendFileSync(BENCH_RESULTS, lines);
}
