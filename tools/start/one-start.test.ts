import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { capture } from "../lib/commands.ts";

const STARTS = `
  import { answerLaterStarts, askEarlierStart } from "./tools/start/one-start.ts";
  const end = answerLaterStarts(() => "It runs.");
  await new Promise((resolve) => setTimeout(resolve, 50));
  console.log(await askEarlierStart());
  end();`;

// A socket's path has room for about a hundred characters.
test.each([
  ["home", "It runs."],
  ["h".repeat(100), "undefined"],
])("with the home %s a later start is told: %s", async (name, told) => {
  const folder = mkdtempSync(join(tmpdir(), "o-"));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const env = { ...process.env, HOME: join(folder, name) };
  const script = ["--input-type=module", "-e", STARTS];
  expect(await capture(process.execPath, script, { env })).toEqual({
    code: 0,
    output: `${told}\n`,
  });
});
