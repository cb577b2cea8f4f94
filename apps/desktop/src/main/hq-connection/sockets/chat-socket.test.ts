import { once } from "node:events";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { expect, test } from "vitest";
import { HqUnreachableError } from "../../lib/failures.ts";
import { defaultSocketFactory } from "./chat-socket.ts";

test("the chat key is written only once the HQ is proven", async () => {
  const addresses: (string | undefined)[] = [];
  const server = createServer().on("upgrade", ({ url }, line) => {
    addresses.push(url);
    line.end();
  });
  await once(server.listen(0, "127.0.0.1"), "listening");
  const { port } = server.address() as AddressInfo;
  const hq = { chatBaseUrl: `ws://127.0.0.1:${port}`, chatToken: "key" };
  const open = (assertHqThere: () => Promise<void>) =>
    new Promise((end) => {
      const endpoint = { ...hq, headers: {}, capabilities: [], assertHqThere };
      defaultSocketFactory(endpoint).on("close", end);
    });

  await open(() => Promise.reject(new HqUnreachableError()));
  expect(addresses).toEqual([]);
  await open(async () => undefined);
  expect(addresses).toEqual(["/ws/chat?token=key"]);
  server.close();
});
