// Stands in for "systemctl --user": starts what the unit says, read by the rules of systemd.
import { spawn } from "node:child_process";
import { existsSync, readFileSync, writeFileSync } from "node:fs";
import { homedir } from "node:os";
import { join } from "node:path";
import { parseEnv } from "node:util";

const [verb, name = ""] = process.argv.slice(2).filter((word) => !word.startsWith("--"));
const pidFile = join(homedir(), "service.pid");

const pid = runningPid();
if (pid && (verb === "stop" || verb === "restart")) process.kill(pid, "SIGKILL");

if (verb === "restart") {
  const unit = readFileSync(join(homedir(), ".config/systemd/user", name), "utf8");
  const setting = (key: string) =>
    (new RegExp(`^${key}=(.*)$`, "m").exec(unit)?.[1] ?? "").replace(/%(.)/g, literal("%"));
  const [program = "", ...args] = Array.from(
    setting("ExecStart").matchAll(/"((?:[^"\\]|\\.)*)"|\S+/g),
    ([word, quoted]) => (quoted ?? word).replace(/\\(.)/g, "$1").replace(/\$(.)/g, literal("$")),
  );
  // Tests run side by side, so each HQ picks its own ports.
  const withFreePorts = args.map((arg, index) => (args[index - 1]?.endsWith("-port") ? "0" : arg));
  const service = spawn(program, withFreePorts, {
    cwd: setting("WorkingDirectory"),
    env: {
      ...parseEnv(readFileSync(setting("EnvironmentFile"), "utf8")),
      ORVANTA_HQ_REQUEST_LOG: "yes",
      ORVANTA_HQ_FIRST_AGENT: "Robin",
    },
    stdio: "ignore",
    detached: true,
  });
  service.unref();
  writeFileSync(pidFile, String(service.pid));
}

if (verb === "status" && !pid) process.exitCode = 3;

/** Doubled, a sign stands for itself; anything else would be expanded. */
function literal(sign: string) {
  return (_pair: string, next: string) => (next === sign ? sign : "<expanded>");
}

function runningPid(): number | null {
  if (!existsSync(pidFile)) return null;
  const pid = Number(readFileSync(pidFile, "utf8"));
  const commandLine = `/proc/${pid}/cmdline`;
  const isOurs = existsSync(commandLine) && readFileSync(commandLine, "utf8").includes(homedir());
  return isOurs ? pid : null;
}
