/*
 * Runs the check of launch input through a table of starts. Each row lays a few changed fields
 * over one packaged production start on macOS, and names the argument or variable to be refused,
 * or undefined where the start may go on.
 */
import { expect, test } from "vitest";
import { refusedLaunchInput } from "./launch-input.ts";

/**
 * Accepted as it stands, so a refusal in a row comes from that row's own difference.
 */
const packagedProduction = {
  packaged: true,
  compiledChannel: "production",
  environment: "production",
  platform: "darwin",
  argv: ["/Applications/orvanta"],
  env: {},
} as const;

/**
 * The check skips the first entry, the program's path; without it the argument under test would go
 * unseen.
 */
const withArguments = (...argv: string[]) => ({ argv: ["/Applications/orvanta", ...argv] });

test.each([
  ["a plain start", {}, undefined],
  ["the system's serial number", withArguments("-psn_0_123456"), undefined],
  ["what only looks like one", withArguments("-psn_x"), "-psn_x"],
  ["an argument with a value", withArguments("-psn_0_1", "--port=1"), "--port"],
  ["a sign-in address", withArguments("orvanta://renderer/?code=-1"), undefined],
  ["an empty variable", { env: { SSLKEYLOGFILE: "" } }, "SSLKEYLOGFILE"],
  ["an argument before a variable", { ...withArguments("-v"), env: { SSLKEYLOGFILE: "x" } }, "-v"],
  [
    "the installer's restart on Windows",
    { ...withArguments("--updated"), platform: "win32" },
    undefined,
  ],
  [
    "a click on an earlier run's notice on Windows",
    { ...withArguments("-Embedding"), platform: "win32" },
    undefined,
  ],
  [
    "an AppImage's menu entry",
    { ...withArguments("--no-sandbox"), env: { APPIMAGE: "/home/ada/orvanta.AppImage" } },
    undefined,
  ],
  ["the same argument elsewhere", withArguments("--no-sandbox"), "--no-sandbox"],
  ["the installer's argument elsewhere", withArguments("--updated"), "--updated"],
  ["an unpackaged run", { ...withArguments("--port=1"), packaged: false }, undefined],
  ["a QA build", { ...withArguments("--port=1"), compiledChannel: "qa" }, undefined],
  ["a staging build", { ...withArguments("--port=1"), environment: "staging" }, undefined],
] as const)("%s", (_case, difference, refused) => {
  // The spread is shallow, so a row's `argv` or `env` replaces the whole one above. A refused
  // `--port=1` comes back as `--port`, cut at the equals sign.
  expect(refusedLaunchInput({ ...packagedProduction, ...difference })).toBe(refused);
});
