import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { ConnectorRecord } from "../../../shared/integrations.ts";
import { createGatewayPoller } from "./health-poller.ts";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

const nextPoll = () => vi.advanceTimersByTimeAsync(5000);

function pollerOf(client: {
  health?: () => Promise<{ status: string; startedAt: string }>;
  connectors?: () => Record<string, string> | Promise<Record<string, string>>;
  isSeen?: () => boolean;
}) {
  const seen: string[] = [];
  const polls = vi.fn();
  const poller = createGatewayPoller({
    getClient: async () =>
      client.health
        ? {
            health: client.health,
            listMcpServers: async () =>
              Object.entries((await client.connectors?.()) ?? {}).map(
                ([name, status]) => ({ name, status }) as ConnectorRecord,
              ),
          }
        : null,
    isSeen: client.isSeen ?? (() => true),
    onStatus: (status) => seen.push(status),
    onConnector: ({ serverName, status }) => seen.push(`${serverName} ${status}`),
    onPoll: polls,
  });
  poller.start();
  return { poller, seen, polls };
}

test("a change is told once, and so is another HQ in the same place", async () => {
  let hq = { status: "healthy", startedAt: "9:00" };
  const { poller, seen, polls } = pollerOf({ health: async () => hq });
  expect(poller.status).toBe("starting");
  await nextPoll();
  await nextPoll();
  hq = { status: "healthy", startedAt: "9:05" };
  await nextPoll();
  hq = { status: "degraded", startedAt: "9:05" };
  await nextPoll();
  expect(seen).toEqual(["healthy", "healthy", "unhealthy"]);
  expect(polls).toHaveBeenCalledTimes(4);
});

test("a return is told also where only a page has met the absence", async () => {
  const { poller, seen } = pollerOf({
    health: async () => ({ status: "healthy", startedAt: "9:00" }),
  });
  await nextPoll();
  await vi.advanceTimersByTimeAsync(4000);
  poller.noteAbsence();
  await vi.advanceTimersByTimeAsync(4000);
  // Nobody could have read by now why something failed.
  expect(seen).toEqual(["healthy"]);
  await nextPoll();
  await nextPoll();
  expect(seen).toEqual(["healthy", "healthy"]);
});

test("an answer that a newer one overtook is dropped, and so is one after the stop", async () => {
  const answers: PromiseWithResolvers<{ status: string; startedAt: string }>[] = [];
  const { poller, seen } = pollerOf({
    health: () => {
      const answer = Promise.withResolvers<{ status: string; startedAt: string }>();
      answers.push(answer);
      return answer.promise;
    },
  });
  for (let poll = 0; poll < 3; poll += 1) await nextPoll();
  answers[1]?.resolve({ status: "healthy", startedAt: "9:00" });
  await vi.advanceTimersByTimeAsync(0);
  answers[0]?.reject(new Error("too late"));
  await vi.advanceTimersByTimeAsync(0);
  poller.stop();
  answers[2]?.reject(new Error("gone"));
  await vi.advanceTimersByTimeAsync(0);
  expect(seen).toEqual(["healthy"]);
  expect(vi.getTimerCount()).toBe(0);
});

test("nothing that the last HQ still answers stands for the next one", async () => {
  const answers: PromiseWithResolvers<{ status: string; startedAt: string }>[] = [];
  const { poller, seen } = pollerOf({
    health() {
      const answer = Promise.withResolvers<{ status: string; startedAt: string }>();
      answers.push(answer);
      return answer.promise;
    },
  });
  await nextPoll();
  poller.forgetHq();
  void poller.pollNow();
  answers[0]?.reject(new Error("The last HQ is gone"));
  await vi.advanceTimersByTimeAsync(0);
  expect(poller.status).toBe("starting");
  answers[1]?.resolve({ status: "healthy", startedAt: "9:00" });
  await vi.advanceTimersByTimeAsync(0);
  expect(seen).toEqual(["healthy"]);
});

test("a healthy HQ is left alone while nobody looks, and everything else is followed all the same", async () => {
  let isSeen = false;
  let status = "healthy";
  const { seen, polls } = pollerOf({
    health: async () => ({ status, startedAt: "9:00" }),
    connectors: () => ({ mail: "connected" }),
    isSeen: () => isSeen,
  });
  const pollsDuring = async (beats: number) => {
    polls.mockClear();
    for (let beat = 0; beat < beats; beat += 1) await nextPoll();
    return polls.mock.calls.length;
  };
  expect(await pollsDuring(1)).toBe(1);
  expect(await pollsDuring(12)).toBe(2);
  status = "degraded";
  expect(await pollsDuring(6)).toBe(1);
  expect(await pollsDuring(3)).toBe(3);
  expect(seen).toEqual(["healthy", "unhealthy"]);
  isSeen = true;
  expect(await pollsDuring(1)).toBe(1);
  expect(seen.at(-1)).toBe("mail connected");
});

test("a sign-in that failed between two polls is told, but not what was before it", async () => {
  const before = Promise.withResolvers<Record<string, string>>();
  const needsSignIn = { mail: "needs_reauth" };
  const connectors = vi.fn().mockReturnValue(needsSignIn);
  const { poller, seen } = pollerOf({
    health: async () => ({ status: "healthy", startedAt: "9:00" }),
    connectors,
  });
  await nextPoll();
  connectors.mockReturnValueOnce(before.promise);
  // Whoever has asked for the HQ's health doesn't wait for them.
  await poller.pollNow();
  poller.forgetConnector("mail");
  before.resolve(needsSignIn);
  await vi.advanceTimersByTimeAsync(0);
  expect(seen).toEqual(["healthy", "mail needs_reauth"]);
  await nextPoll();
  expect(seen).toEqual(["healthy", "mail needs_reauth", "mail needs_reauth"]);
});

test("without an HQ to ask the status is unhealthy", async () => {
  const { seen } = pollerOf({});
  await nextPoll();
  expect(seen).toEqual(["unhealthy"]);
});

test("connectors are reported when they change, also when they vanish or can't be listed", async () => {
  let connectors: Record<string, string> | null = { mail: "connected", docs: "failed" };
  const warn = vi.spyOn(console, "warn").mockReturnValue();
  const { poller, seen } = pollerOf({
    health: async () => ({ status: "healthy", startedAt: "9:00" }),
    connectors: () => {
      if (!connectors) throw new Error("no such route");
      return connectors;
    },
  });
  await nextPoll();
  connectors = null;
  await nextPoll();
  await nextPoll();
  connectors = { mail: "connected" };
  await nextPoll();
  expect(seen).toEqual(["healthy", "mail connected", "docs failed", "docs removed"]);
  expect(warn).toHaveBeenCalledOnce();

  poller.start();
  await nextPoll();
  expect(seen.at(-1)).toBe("mail connected");
});
