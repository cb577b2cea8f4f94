// @vitest-environment happy-dom
import { createMemoryHistory } from "@tanstack/react-router";
import { expect, test } from "vitest";
import { createAppRouter } from "./router.tsx";

async function open(address: string) {
  const router = createAppRouter(createMemoryHistory({ initialEntries: [address] }));
  await router.load();
  const match = router.state.matches.at(-1);
  return [match?.pathname, match?.search];
}

test.each([
  ["/", "/chat", { agentId: "" }],
  ["/chat?agentId=ada&conversationId=&origin=phone", "/chat", { agentId: "ada" }],
  [
    "/chat?agentId=ada&conversationId=c1&origin=gateway",
    "/chat",
    { agentId: "ada", conversationId: "c1", origin: "gateway" },
  ],
  // The router reads a bare number as one: links to such an agent are made from objects.
  ["/chat?agentId=123", "/chat", { agentId: "" }],
])("%s opens %s with %o", async (address, pathname, search) => {
  expect(await open(address)).toEqual([pathname, search]);
});

test("an agent whose id looks like a number keeps it", async () => {
  const { href } = createAppRouter(createMemoryHistory()).buildLocation({
    to: "/chat",
    search: { agentId: "123" },
  });
  expect(await open(href)).toEqual(["/chat", { agentId: "123" }]);
});
