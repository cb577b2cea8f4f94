import { createMemoryHistory } from "@tanstack/react-router";
import { expect, test } from "vitest";
import { createAppRouter } from "./router.tsx";

async function open(address: string) {
  const router = createAppRouter(createMemoryHistory({ initialEntries: [address] }));
  await router.load();
  return router;
}

test.each([
  ["/", "/chat", { agentId: "" }],
  ["/chat", "/chat", { agentId: "" }],
  ["/chat?agentId=ada&conversationId=&origin=phone", "/chat", { agentId: "ada" }],
  [
    "/chat?agentId=ada&conversationId=c1&origin=gateway",
    "/chat",
    { agentId: "ada", conversationId: "c1", origin: "gateway" },
  ],
  // The router reads a bare number as one: links to such an agent are made from objects.
  ["/chat?agentId=123", "/chat", { agentId: "" }],
])("%s opens %s", async (address, pathname, search) => {
  const { location } = (await open(address)).state;
  expect([location.pathname, location.search]).toEqual([pathname, search]);
});

test("an agent whose id looks like a number keeps it", async () => {
  const router = await open("/chat");
  await router.navigate({ to: "/chat", search: { agentId: "123" } });
  expect(router.state.location.search).toEqual({ agentId: "123" });
});
