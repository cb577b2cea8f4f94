import { existsSync, statSync } from "node:fs";
import { userInfo } from "node:os";
import { dirname, join } from "node:path";
import { afterEach, describe, expect, onTestFinished, test, vi } from "vitest";
import type { VpsDeployRequest } from "../../../shared/hq.ts";
import { memorySettings } from "../../hq-connection/testing/development-hq.ts";
import { patience } from "../../hq-connection/testing/patience.ts";
import type { RemoteHqDeps } from "../relay-connection.ts";
import type { RemoteHqs } from "../remote-hqs.ts";
import { createTestServer } from "../testing/test-server.ts";
import { defaultSshRunner, type SshResult, type SshRunner } from "./ssh.ts";
import { createVpsDeployer } from "./vps-deployer.ts";

const { username } = userInfo();
const request: VpsDeployRequest = {
  host: " server.example ",
  gatewayId: "vps-1",
  relayUrl: "wss://relay.example:8443/dial",
  relayToken: "dial-secret",
};
const verified = {
  identity: { gatewayId: "vps-1", publicKey: "" },
  startedAt: "9:00",
  apiVersion: 1,
  capabilities: [],
};

function setUp(runner: SshRunner = async () => ({ code: 0, errorOutput: "" })) {
  const runSsh = vi.fn(runner);
  const check = vi.fn<RemoteHqDeps["check"]>(async () => verified);
  const keep = vi.fn<RemoteHqs["keep"]>(async ({ profile }) => profile);
  const settings = memorySettings();
  const deployer = createVpsDeployer({ check, runSsh, settings, keep });
  const deployed = async (of: VpsDeployRequest) => {
    await deployer.deploy(of);
    return deployer.take(async (hq) => hq);
  };
  return { ...deployer, deployed, runSsh, check, settings, keep };
}

afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllEnvs();
});

test.each<[Partial<VpsDeployRequest>, string]>([
  [{ host: " ", gatewayId: "" }, "VPS host is required"],
  [{ gatewayId: " ", relayUrl: "" }, "HQ id is required"],
  [{ relayUrl: "", relayToken: "" }, "Relay URL is required"],
  [{ relayToken: "" }, "Relay token is required"],
  [{ relayToken: "a$b", chatToken: "'" }, "Relay token contains a character that is not permitted"],
  [{ chatToken: "a\nb" }, "Chat token contains a character that is not permitted"],
  [{ relayCredential: "pässe" }, "Relay credential contains a character that is not permitted"],
  [{ gatewayId: "Vps" }, "HQ id must be a DNS-safe label"],
  [{ gatewayId: "a".repeat(64) }, "HQ id must be a DNS-safe label"],
  [{ relayUrl: "relay.example" }, "Relay URL must be an absolute ws(s) or http(s) URL"],
  [{ relayUrl: "ftp://relay.example" }, "Relay URL must use ws, wss, http, or https"],
  [{ relayUrl: "wss://ada:pw@relay.example" }, "Relay URL must not hold a user"],
  [{ relayUrl: "wss://relay.example/\nUser=root" }, "Relay URL must not hold"],
  [{ relayUrl: "ws://192.0.2.1" }, "Relay URL must have a host name"],
  [{ host: "-oProxyCommand=id" }, 'VPS host must not begin with "-"'],
  [{ host: "`id`.example" }, "VPS host contains a character that is not permitted"],
  [{ user: " -F" }, 'User must not begin with "-"'],
  [{ repoUrl: "--upload-pack=id" }, 'Repo URL must not begin with "-"'],
  [{ branch: "-f" }, 'Branch must not begin with "-"'],
  [{ dataDir: "a\nExecStartPre=id" }, "Data folder contains a character that is not permitted"],
  [{ sshPort: 70_000 }, "SSH port must be a whole number"],
])("%j never reaches the server", async (change, message) => {
  const { deploy, runSsh } = setUp();
  await expect(deploy({ ...request, ...change })).rejects.toThrow(message);
  expect(runSsh).not.toHaveBeenCalled();
});

test("a new HQ is asked for a minute, and no second deployment begins meanwhile", async () => {
  vi.useFakeTimers();
  const { deploy, deployed, check, keep } = setUp();
  check.mockRejectedValue(new Error("refused"));

  const never = deploy({ ...request, sshPort: 2222, sshKeyPath: "/my keys/id" }).catch(String);
  await expect(deploy(request)).rejects.toThrow("A deployment is already running");
  await vi.advanceTimersByTimeAsync(61_000);
  expect(await never).toContain("Could not reach that HQ.");
  // It may answer later, and is found again.
  expect(keep.mock.calls).toMatchObject([
    [{ profile: { server: "-p 2222 -i '/my keys/id' server.example" } }],
  ]);

  const late = deployed(request);
  await vi.advanceTimersByTimeAsync(1000);
  // The computer's clock is put right, and then the computer sleeps.
  vi.setSystemTime(Date.now() + 3_600_000);
  const now = performance.now.bind(performance);
  vi.spyOn(performance, "now").mockImplementation(() => now() + 3_600_000);
  await vi.advanceTimersByTimeAsync(37_000);
  check.mockResolvedValue(verified);
  await vi.advanceTimersByTimeAsync(1000);
  expect((await late)?.profile).toMatchObject({
    mode: "relay",
    name: "vps-1",
    managementBaseUrl: "https://vps-1.relay.example:8443",
    chatBaseUrl: "wss://vps-1.relay.example:8443",
  });
});

test("a page that begins anew hears of the deployment until its HQ is taken", async () => {
  const ssh = Promise.withResolvers<SshResult>();
  const { deploy, status, hasNewHq, end, take, taken, settings, keep } = setUp(() => ssh.promise);
  expect([await status(), hasNewHq()]).toEqual([null, false]);
  const deployed = deploy(request);
  expect(await status()).toEqual({ name: "vps-1", state: "running" });

  const startAnew = async () => {
    const stored = memorySettings(await settings.get());
    return createVpsDeployer({ check: vi.fn(), runSsh: vi.fn(), settings: stored, keep });
  };
  const next = await startAnew();
  expect(await next.status()).toEqual({ name: "vps-1", state: "interrupted" });
  expect(await next.status()).toBeNull();

  keep.mockRejectedValueOnce(new Error("The keychain is locked."));
  ssh.resolve({ code: 0, errorOutput: "" });
  await Promise.all([deployed, end()]);
  expect(await take(async () => null)).toBeNull();
  expect([await status(), hasNewHq()]).toEqual([{ name: "vps-1", state: "ready" }, true]);
  // Its keys would be lost with the application.
  expect(await (await startAnew()).status()).toMatchObject({ state: "interrupted" });
  await take(async ({ profile }) => profile);
  expect([await (await startAnew()).status(), hasNewHq()]).toEqual([null, false]);
  await expect(take(async () => null)).rejects.toThrow("Deploy it again.");

  await deploy(request);
  expect([await (await startAnew()).status(), hasNewHq()]).toEqual([null, false]);
  taken({ mode: "relay", managementBaseUrl: "https://other.example" });
  expect(await status()).toEqual({ name: "vps-1", state: "ready" });
  taken({ mode: "relay", managementBaseUrl: "https://vps-1.relay.example:8443" });
  expect(await status()).toBeNull();
});

test("a computer without ssh says so", async () => {
  vi.stubEnv("PATH", "/nowhere");
  await expect(setUp(defaultSshRunner).deploy(request)).rejects.toThrow('"ssh" is not installed');
});

describe("on a server", () => {
  /** An HQ that only writes down how it was started. */
  const program = (version: string) => `
    import { writeFileSync } from "node:fs";
    const { argv, env } = process;
    const started = { version: "${version}", args: argv.slice(2), token: env.ORVANTA_HQ_TOKEN };
    writeFileSync("started.json", JSON.stringify(started));
    setInterval(() => {}, 1000);`;

  function setUpServer() {
    const server = createTestServer();
    server.publish(program("first"));
    for (const [name, value] of Object.entries(server.env)) vi.stubEnv(name, value);
    return { server, ...setUp(defaultSshRunner) };
  }

  test("odd folders reach the HQ unchanged, and further deployments update it", async () => {
    const { server, deploy, deployed } = setUpServer();
    const [source, data] = ["Ada's 100% $HOME", `"data" \\ %h $(id) \${HOME}`];
    const odd = { ...request, installDir: `~/${source}`, dataDir: data };
    // Only terminals find the newer Node.
    server.replaceTool("node", "echo v18.20.4");
    server.write(".bashrc", `PATH="${dirname(process.execPath)}:$PATH"\n`);
    server.write("origin/package-lock.json", "{}");
    server.publish(program("first"));
    const started = () => JSON.parse(server.read(`${source}/started.json`) || "{}");

    const first = await deployed({ ...odd, user: "ada", sshPort: 2222, sshKeyPath: " ~/key " });
    await expect.poll(() => started().args, patience).toContain(join(server.home, data));
    server.write(`${data}/hq.db`, "conversations");
    // As npm leaves it there, and git would not replace it.
    server.write(`${source}/package-lock.json`, '{ "rewritten": true }');
    server.write("origin/package-lock.json", '{ "name": "hq" }');
    server.publish(program("second"));
    const second = await deployed(odd);

    await expect.poll(() => started().version, patience).toBe("second");
    expect(started().token).toBe(second?.secrets.managementToken);
    const tokens = [first, second].map((hq) => hq?.secrets.managementToken);
    expect(new Set([...tokens, second?.secrets.chatToken]).size).toBe(3);
    expect(server.read(`${data}/hq.db`)).toBe("conversations");
    for (const folder of [".config/zelk-gateway", data]) {
      expect(statSync(join(server.home, folder)).mode & 0o777).toBe(0o700);
    }
    expect(server.read("ssh-calls").trim().split("\n")).toEqual([
      "-o ServerAliveInterval=15 -p 2222 -i ~/key ada@server.example bash -s",
      "-o ServerAliveInterval=15 server.example bash -s",
    ]);

    server.publish(program("fork"), "fork");
    await deploy({ ...odd, repoUrl: join(server.home, "fork") });
    await expect.poll(() => started().version, patience).toBe("fork");
  });

  test.each([
    [
      "an old Node",
      "node",
      "echo v22.13.1",
      ": node 22.14 or later is required; this server has v22.13.1",
    ],
    ["a silent failure", "npm", "exit 1", ""],
    [
      "a service that died",
      "systemctl",
      '[ "$3" != status ]',
      ": zelk-gateway.service is not running: address already in use",
    ],
    [
      "a server that ends what a user leaves running",
      "loginctl",
      "exit 1",
      `: This server would stop the HQ as soon as ${username} is logged out. Type "sudo loginctl enable-linger ${username}" there once, then deploy again.`,
    ],
    ["an ssh that reads nothing", "bash", "echo 'No route' >&2; exit 255", ": No route"],
    [
      "a server that nobody has met",
      "bash",
      "echo 'Host key verification failed.' >&2; exit 255",
      ': This computer has never connected to server.example. Type "ssh server.example" once in a terminal and answer "yes", then deploy again.',
    ],
    [
      "a server with another key than before",
      "bash",
      "printf 'IDENTIFICATION HAS CHANGED!\nHost key verification failed.' >&2; exit 255",
      ": IDENTIFICATION HAS CHANGED!\nHost key verification failed.",
    ],
    [
      "a key with a passphrase",
      "bash",
      "echo 'ada@server.example: Permission denied (publickey).' >&2; exit 255",
      ': server.example did not accept your SSH key. If the key has a passphrase, type "ssh-add" once in a terminal, then deploy again.',
    ],
    [
      "a shell that shows tokens",
      "bash",
      "grep _TOKEN=\\' >&2; exit 1",
      ": RELAY_TOKEN='<token>'\nMANAGEMENT_TOKEN='<token>'\nCHAT_TOKEN='<token>'",
    ],
  ])("%s fails it", async (_case, tool, script, reason) => {
    const { server, deploy, check } = setUpServer();
    server.replaceTool(tool, script);
    // Longer than a pipe holds, so that its writing meets the closed end.
    const padded = tool === "bash" ? { branch: "b".repeat(1_000_000) } : {};
    await expect(deploy({ ...request, ...padded })).rejects.toThrow(
      new Error(`SSH deployment failed${reason}`),
    );
    expect(check).not.toHaveBeenCalled();
  });

  test("the last deployment counts, also when one before it goes on without its line", async () => {
    const { server, deploy, deployed } = setUpServer();
    const slowAtFirst = "[ -e slow ] || { touch slow; sleep 3; }";
    server.replaceTool("npm", `${slowAtFirst}; PATH=\${PATH#*:}; exec npm "$@"`);
    server.replaceTool(
      "bash",
      `[ -e lost ] && exec /bin/bash "$@"
      cat >lost
      setsid sh -c '/bin/bash lost; touch over' >/dev/null 2>&1 </dev/null &
      until [ -e .zelk/vps-gateway/Zelk/slow ]; do sleep 0.1; done
      echo 'Timeout, server not responding.' >&2; exit 255`,
    );
    await expect(deploy(request)).rejects.toThrow("Timeout");
    const hq = await deployed(request);
    await expect.poll(() => existsSync(join(server.home, "over")), patience).toBe(true);
    expect(server.read(".config/zelk-gateway/hq.env")).toContain(hq?.secrets.managementToken);
  });

  test("a connection that ssh keeps for later calls holds up nobody", async () => {
    const { server, deploy } = setUpServer();
    const stay = "sleep 600 >/dev/null & echo $! >pid";
    server.replaceTool("bash", `cat >/dev/null; ${stay}; echo 'no room' >&2; exit 1`);
    onTestFinished(() => void process.kill(Number(server.read("pid"))));
    await expect(deploy(request)).rejects.toThrow("SSH deployment failed: no room");
  }, 30_000);

  test("ssh ends with the application", async () => {
    const { server, deploy, stop } = setUpServer();
    server.replaceTool("bash", "echo $$ >pid; exec sleep 30");
    const deployment = deploy(request);
    const pid = await vi.waitUntil(() => server.read("pid").trim(), patience);
    stop();
    await expect(deployment).rejects.toThrow("aborted");
    await expect.poll(() => existsSync(`/proc/${pid}`), patience).toBe(false);
  });
});
