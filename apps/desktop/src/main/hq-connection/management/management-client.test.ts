import { expect, it, onTestFinished } from "vitest";
import { type Answer, startAnsweringServer } from "../testing/answering-server.ts";
import { ManagementClient } from "./management-client.ts";

async function hqAnswering(answer: Answer) {
  const server = await startAnsweringServer(() => answer);
  onTestFinished(server.close);
  return { hq: new ManagementClient(server.url, "bearer"), requests: server.requests };
}

const WORKER = "/agents/a/swarm/runs/r/workers/w%2F1";

it.each<[string, (hq: ManagementClient) => Promise<unknown>, unknown?]>([
  ["GET /health", (hq) => hq.health()],
  ["GET /info", (hq) => hq.info()],
  ["POST /lifecycle/shutdown", (hq) => hq.shutdown()],
  ["GET /channels/health", (hq) => hq.getChannelHealth()],
  ["POST /channels/health", (hq) => hq.postChannelHealth([{ name: "c" }]), [{ name: "c" }]],
  ["POST /credentials", (hq) => hq.updateCredentials({ openai: "k" }), { openai: "k" }],
  ["PATCH /agents/a/config", (hq) => hq.updateAgentConfig("a", { model: "m" }), { model: "m" }],
  ["GET /conversations/c/messages?before=a%26b", (hq) => hq.conversationMessages("c", "a&b")],
  ["GET /agents/a/swarm/runs", (hq) => hq.listSwarmRuns("a")],
  ["GET /agents/a/swarm/runs/r", (hq) => hq.getSwarmRun("a", "r")],
  [`POST ${WORKER}/cancel`, (hq) => hq.cancelSwarmWorker("a", "r", "w/1"), {}],
  [`POST ${WORKER}/send`, (hq) => hq.sendSwarmWorker("a", "r", "w/1", "hi"), { message: "hi" }],
])("asks %s with the bearer", async (line, call, body) => {
  const { hq, requests } = await hqAnswering({});
  await call(hq).catch(() => "an answer that says nothing");
  expect(requests).toMatchObject([{ line, headers: { authorization: "Bearer bearer" } }]);
  expect(requests[0]?.body).toEqual(body);
});

it.each([
  [{ ok: false, reason: "It has ended" }, "It has ended"],
  [" busy\n", "busy"],
  [" ", "worker action failed (409)"],
])("takes a worker's 409 with %j as a refusal", async (body, reason) => {
  const { hq } = await hqAnswering({ status: 409, body });
  expect(await hq.cancelSwarmWorker("a", "r", "w")).toEqual({ ok: false, reason });
});

it("takes no other status as one", async () => {
  const { hq } = await hqAnswering({ status: 404, body: "No such run" });
  await expect(hq.sendSwarmWorker("a", "r", "w", "hi")).rejects.toThrow(
    "Management API error 404: No such run",
  );
});
