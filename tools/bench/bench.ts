import { mkdtemp, readFile, rm } from "node:fs/promises";
import { cpus, tmpdir } from "node:os";
import { join } from "node:path";
import { build } from "../lib/build.ts";
import { packageScript, runScript, step } from "../lib/commands.ts";
import { ensureSystemPrograms, FOR_FLOWS } from "../system/packages.ts";

type Row = readonly [what: string, measured: string, goal: string];

/** Measures the built application in its real window and prints what it found. */
async function bench(): Promise<void> {
  await ensureSystemPrograms(FOR_FLOWS);
  await build();
  const folder = await mkdtemp(join(tmpdir(), "orvanta-bench-"));
  try {
    const results = join(folder, "results.jsonl");
    await step("Measured the application", () =>
      runScript(packageScript("vitest"), ["run", "--config", "tools/bench/vitest.config.ts"], {
        env: { ...process.env, BENCH_RESULTS: results },
      }),
    );
    const lines = (await readFile(results, "utf8")).trim().split("\n");
    const rows = lines.map((line): Row => JSON.parse(line));
    console.log(`\n${table([["", "measured", "goal"], ...rows])}\n\n${cpus()[0]?.model}`);
  } finally {
    await rm(folder, { recursive: true, force: true });
  }
}

function table(rows: readonly Row[]): string {
  const width = (column: number) => Math.max(...rows.map((row) => row[column]?.length ?? 0));
  return rows
    .map(([what, measured, goal]) =>
      [what.padEnd(width(0)), measured.padStart(width(1)), goal.padStart(width(2))].join("   "),
    )
    .join("\n");
}

await bench().catch((error: Error) => {
  console.error(`\n${error.message}`);
  process.exitCode = 1;
});
