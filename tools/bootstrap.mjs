// Runs a tool of this repository on a machine that may have nothing but Node and npm: installs the
// packages when they are missing or changed, then starts the tool with the Node that came with them.
import { spawn } from "node:child_process";
import { createHash } from "node:crypto";
import { existsSync, readFileSync, writeFileSync } from "node:fs";
import { constants } from "node:os";
import { delimiter, dirname, join } from "node:path";
import { fileURLToPath } from "node:url";

const root = join(dirname(fileURLToPath(import.meta.url)), "..");
const onWindows = process.platform === "win32";
const bin = join(root, "node_modules", "node", "bin", onWindows ? "node.exe" : "node");
// What the tools start, they start with the same Node.
process.env.PATH = [dirname(bin), process.env.PATH].join(delimiter);
const stamp = join(root, "node_modules", ".installed-for");
const wanted = createHash("sha256")
  .update(readFileSync(join(root, "package-lock.json")))
  .digest("hex");

const installed = existsSync(bin) && existsSync(stamp) && readFileSync(stamp, "utf8") === wanted;
if (!installed) {
  console.log("Installing the packages (a minute or two)…");
  // On Windows npm is a script of the shell. No path stands in this line, so nothing needs quotes.
  const code = await run("npm", ["ci", "--no-audit", "--no-fund", "--loglevel=error"], {
    shell: onWindows,
  });
  if (code !== 0) process.exit(code);
  writeFileSync(stamp, wanted);
}

const [tool, ...rest] = process.argv.slice(2);
process.exit(await run(bin, [join(root, tool), ...rest]));

/** Hands signals on, so that Ctrl+C ends the tool in its own way. */
function run(command, args, options = {}) {
  return new Promise((resolve) => {
    const child = spawn(command, args, { cwd: root, stdio: "inherit", ...options });
    const forward = (signal) => child.kill(signal);
    for (const signal of ["SIGINT", "SIGTERM", "SIGHUP"]) process.on(signal, forward);
    child.on("error", (error) => {
      console.error(error.message);
      resolve(1);
    });
    child.on("exit", (code, signal) => resolve(code ?? 128 + (constants.signals[signal] ?? 1)));
  });
}
