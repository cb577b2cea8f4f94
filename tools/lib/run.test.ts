import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { expect, onTestFinished, test } from "vitest";
import { capture } from "./commands.ts";
import { directHere } from "./run.mjs";

test("behind a proxy this computer's own services are asked directly", async () => {
  const server = createServer((_request, response) => response.end("here"));
  await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
  onTestFinished(() => void server.close());
  const { port } = server.address() as AddressInfo;
  const ask = `fetch("http://127.0.0.1:${port}").then((answer) => answer.text()).then(console.log)`;
  const user = { NODE_USE_ENV_PROXY: "1", HTTP_PROXY: "http://127.0.0.1:9", NO_PROXY: ".intra" };
  const env = { ...process.env, ...user, ...directHere(user) };
  expect(await capture(process.execPath, ["-e", ask], { env })).toEqual({
    code: 0,
    output: "here\n",
  });
  expect(env.NO_PROXY).toBe(".intra,127.0.0.1,localhost");
});
