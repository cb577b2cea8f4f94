/*
 * Starts a second Node process whose variables send HTTP through a proxy, and checks that both
 * `fetch` and `node:http` still reach a server on this computer. It takes a process of its own
 * because Node reads these variables as it starts.
 */
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { runTool } from "../lib/system-tool.ts";

test("a proxy of the user's stands in the way of nothing on this computer", async () => {
  const server = createServer((_request, response) => response.end("here"));
  // Port 0 lets the system pick a free one, which is read back below.
  await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
  onTestFinished(() => void server.close());
  const address = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  const script = `
    import { get } from "node:http";
    import { askDirectlyHere } from "${join(import.meta.dirname, "network.ts")}";
    askDirectlyHere(process.env);
    console.log(await (await fetch("${address}")).text(), process.env.NO_PROXY);
    get("${address}", (answer) => answer.pipe(process.stdout));`;
  const proxy = "http://127.0.0.1:9";
  // Only the lowercase `no_proxy` is set, so its `.intra` must come first in the joined list.
  const env = { NODE_USE_ENV_PROXY: "1", HTTP_PROXY: proxy, http_proxy: proxy, no_proxy: ".intra" };
  const said = await runTool(process.execPath, ["--input-type=module", "-e", script], { env });
  expect(said).toBe("here .intra,127.0.0.1,localhost\nhere");
});
