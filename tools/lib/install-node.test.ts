import { execFileSync } from "node:child_process";
import { createHash } from "node:crypto";
import { once } from "node:events";
import { mkdir, mkdtemp, readdir, readFile, rm, writeFile } from "node:fs/promises";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { installNode, VERSION } from "./install-node.mjs";

const NAME = "node-of-this-test";

test.runIf(process.platform !== "win32")(
  "only the Node with the known hash is installed, once for all",
  async () => {
    const folder = await mkdtemp(join(tmpdir(), "orvanta node "));
    onTestFinished(() => rm(folder, { recursive: true, maxRetries: 5 }));
    const { integrity, close } = await startRegistry(folder);
    vi.stubEnv("npm_config_cache", join(folder, "npm"));
    vi.stubEnv("npm_config_fetch_retries", "0");
    onTestFinished(() => void vi.unstubAllEnvs());
    const cache = join(folder, "cache");

    const other = `sha512-${createHash("sha512").digest("base64")}`;
    await expect(installNode({ name: NAME, integrity: other }, cache)).rejects.toThrow("install");
    expect(await readdir(cache)).toEqual([]);

    const build = { name: NAME, integrity };
    const [first, second] = await Promise.all([
      installNode(build, cache),
      installNode(build, cache),
    ]);
    expect(execFileSync(first, { encoding: "utf8" })).toBe("runs\n");
    close();
    expect([second, await installNode(build, cache)]).toEqual([first, first]);
    expect(await readdir(cache)).toHaveLength(1);
  },
);

/** It offers a program that only prints a word. */
async function startRegistry(folder: string) {
  const content = join(folder, "package");
  await mkdir(join(content, "bin"), { recursive: true });
  await writeFile(join(content, "package.json"), JSON.stringify({ name: NAME, version: VERSION }));
  await writeFile(join(content, "bin/node"), "#!/bin/sh\necho runs\n", { mode: 0o755 });
  execFileSync("tar", ["-czf", "package.tgz", "package"], { cwd: folder });
  const archive = await readFile(join(folder, "package.tgz"));

  const server = createServer((request, response) => {
    const tarball = `http://${request.headers.host}/package.tgz`;
    const versions = { [VERSION]: { name: NAME, version: VERSION, dist: { tarball } } };
    response.end(request.url === "/package.tgz" ? archive : JSON.stringify({ versions }));
  }).listen(0, "127.0.0.1");
  await once(server, "listening");
  const { port } = server.address() as AddressInfo;
  vi.stubEnv("npm_config_registry", `http://127.0.0.1:${port}/`);
  onTestFinished(() => void server.close());
  const integrity = `sha512-${createHash("sha512").update(archive).digest("base64")}`;
  return { integrity, close: () => server.close() };
}
