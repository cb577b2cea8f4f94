import { execFileSync } from "node:child_process";
import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { delimiter, dirname, join } from "node:path";
import { onTestFinished } from "vitest";
import { DEFAULT_REPO_URL } from "../../../shared/product-addresses.ts";

/** A server for one test: a home of its own, the real bash, git and npm, and no network. */
export function createTestServer() {
  const home = mkdtempSync(join(tmpdir(), "orvanta-server-"));
  const path = (...first: string[]) =>
    [...first, dirname(process.execPath), process.env.PATH].join(delimiter);
  const serverPath = path(join(home, "bin"), join(import.meta.dirname, "server-bin"));
  const run = (command: string, ...args: string[]) => runIn("origin", command, ...args);
  const runIn = (folder: string, command: string, ...args: string[]) =>
    execFileSync(command, args, {
      cwd: join(home, folder),
      env: { HOME: home, PATH: serverPath },
    });
  const write = (name: string, text: string, mode = 0o644) => {
    mkdirSync(dirname(join(home, name)), { recursive: true });
    writeFileSync(join(home, name), text, { mode });
  };
  onTestFinished(() => {
    // A test may have put another Node first in the server's path.
    run(process.execPath, join(import.meta.dirname, "service-manager.ts"), "stop");
    rmSync(home, { recursive: true, force: true, maxRetries: 10 });
  });

  write(".npmrc", "offline=true\naudit=false\nupdate-notifier=false\n");
  write(
    ".gitconfig",
    `[user]\nname = Ada\nemail = ada@example.test\n[url "${home}/origin"]\ninsteadOf = ${DEFAULT_REPO_URL}\n`,
  );
  // Like a tool that asks a question, this build reads its input to the end.
  const build = "cat >/dev/null && mkdir -p apps/hq/dist && cp hq.js apps/hq/dist/index.js";
  mkdirSync(join(home, "origin"));

  return {
    home,
    /** Makes `ssh` lead to this server. */
    env: {
      PATH: path(join(import.meta.dirname, "client-bin")),
      TEST_SERVER_HOME: home,
      TEST_SERVER_PATH: serverPath,
    },
    /** Paths are from its home; a file that is missing reads as empty. */
    read: (name: string) =>
      existsSync(join(home, name)) ? readFileSync(join(home, name), "utf8") : "",
    write,
    /** Puts a shell script in place of one of its programs. */
    replaceTool: (name: string, script: string) =>
      write(`bin/${name}`, `#!/bin/sh\n${script}\n`, 0o755),
    /**
     * A new commit whose build makes this text the HQ's program: in the default repository, or in one
     * with a history of its own in this folder.
     */
    publish(program: string, folder = "origin") {
      write(`${folder}/package.json`, JSON.stringify({ type: "module", scripts: { build } }));
      write(`${folder}/hq.js`, program);
      if (!existsSync(join(home, folder, ".git"))) {
        runIn(folder, "git", "init", "--quiet", "--initial-branch=main");
      }
      runIn(folder, "git", "add", ".");
      runIn(folder, "git", "commit", "--quiet", "--message=Publish the HQ");
    },
  };
}
