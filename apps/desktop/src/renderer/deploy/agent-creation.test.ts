// @vitest-environment happy-dom
import { beforeEach, describe, expect, it, vi } from "vitest";
import type { AgentRecord } from "../../shared/agents.ts";
import type { BridgeApi } from "../../shared/bridge-api.ts";
import {
  resetCreationDraft,
  updateCreationDraft,
  useCreationDraft,
} from "../agent-parts/creation/creation-draft.ts";
import { openDrafts } from "../drafts/drafts.ts";
import { resetHqStores } from "../lib/hq-store.ts";
import { useUndoToastStore } from "../lib/undo-toast-store.ts";
import { answerLost, installFakeBridge } from "../testing/fake-bridge.ts";
import { createAgentCreation } from "./agent-creation.ts";

const stored = useCreationDraft.getState;
const ADA = '["ada","org","first"]';
const MODELS = ["local/free", "paid/big", "paid/small", "other/locked"].map((value) => ({
  value,
  label: value,
  provider: value.split("/")[0] ?? "",
}));

/** A remote HQ that a test can swap or take offline under the page. */
function startHq(answers: Record<string, unknown> = {}) {
  const hq = { gatewayId: "attic", health: "healthy" };
  const { calls } = installFakeBridge({
    gatewayConnectionGet: async () => ({
      profile: { mode: "relay", gatewayId: hq.gatewayId },
      health: hq.health,
    }),
    modelsList: async () => ({ models: MODELS }),
    credentialsList: async () => ["paid-api-key:default"],
    plugins: { runtime: async () => ({ providers: [{ id: "local", label: "L", keyless: true }] }) },
    agentsCreate: async () => ({ id: "new" }),
    chatListConversations: async () => ({ authority: "gateway", gatewayOnline: true }),
    chatCreateConversation: async () => ({ id: "chat" }),
    draftsWrite: () => {},
    settingsGet: async () => ({}),
    ...answers,
  } as unknown as Partial<BridgeApi>);
  const count = (method: string) => calls.filter(([name]) => name === method).length;
  return { hq, count };
}

async function showPage(account = ADA) {
  const navigate = vi.fn(async () => {});
  const creation = createAgentCreation(navigate);
  creation.meet(account);
  const leave = creation.show();
  await creation.load();
  return { ...creation, leave, navigate };
}

async function showNamedDraft() {
  const page = await showPage();
  updateCreationDraft({ name: "Scout" });
  return page;
}

beforeEach(resetHqStores);

describe("a creation", () => {
  it.each([
    ["that is refused", new Error("Too long."), undefined, "draft", /^Too long\.$/],
    ["whose answer is lost", answerLost(), async () => [], "draft", /^HQ did not answer/],
    ["that nobody can judge", answerLost(), undefined, "uncertain", /^We could not confirm/],
  ])("%s ends truthfully", async (_, failure, agentsList, phase, message) => {
    const { count } = startHq({ agentsCreate: () => Promise.reject(failure), agentsList });
    const page = await showNamedDraft();
    await Promise.all([page.submit(), page.submit()]);
    expect(stored()).toMatchObject({ phase, error: expect.stringMatching(message), request: null });
    await page.submit();
    expect(count("agentsCreate")).toBe(phase === "draft" ? 2 : 1);
  });

  it.each([
    [{ gatewayId: "cellar" }, {}, /^The account or HQ changed/],
    [{ health: "unhealthy" }, {}, /^HQ is offline/],
    [{}, { model: "other/locked" }, /^Selected model is unavailable/],
    [{}, { fallbackModels: ["paid/typo"] }, /^A fallback model is unavailable/],
  ])("is not sent after %j %j", async (hqChange, edit, message) => {
    const { hq, count } = startHq();
    const page = await showNamedDraft();
    Object.assign(hq, hqChange);
    updateCreationDraft(edit);
    await page.submit();
    expect(stored()).toMatchObject({ phase: "draft", error: expect.stringMatching(message) });
    expect(count("agentsCreate")).toBe(0);
  });

  it("goes on when the page is left before it was sent, and says so if that fails", async () => {
    const { hq, count } = startHq();
    const page = await showNamedDraft();
    const submitted = page.submit();
    page.leave();
    await submitted;
    expect(count("agentsCreate")).toBe(1);
    expect(stored()).toMatchObject({ createdId: "new", phase: "chat-error" });

    resetCreationDraft();
    const next = await showNamedDraft();
    const failing = next.submit();
    next.leave();
    hq.health = "unhealthy";
    await failing;
    expect(count("agentsCreate")).toBe(1);
    expect(useUndoToastStore.getState().toast?.message).toMatch(
      /^Scout was not created: HQ is off/,
    );
  });

  it("opens its chat when the sign-in is restored or renewed meanwhile", async () => {
    startHq();
    const page = await showPage("[null,null,null]");
    updateCreationDraft({ name: "Scout" });
    const submitted = page.submit();
    page.meet(ADA);
    await page.load();
    page.meet('["ada","org","second"]');
    await submitted;
    expect(page.navigate).toHaveBeenCalledOnce();
  });

  describe("that is answered after the page was left", () => {
    async function leaveWhileSent() {
      const answer = Promise.withResolvers<Partial<AgentRecord>>();
      const hq = startHq({ agentsCreate: () => answer.promise });
      const page = await showNamedDraft();
      const submitted = page.submit();
      await expect.poll(() => hq.count("agentsCreate")).toBe(1);
      page.leave();
      expect(stored().phase).toBe("uncertain");
      const finish = async () => {
        answer.resolve({ id: "new" });
        await submitted;
        expect(page.navigate).not.toHaveBeenCalled();
      };
      return { ...hq, finish };
    }

    it("waits there with its chat", async () => {
      await (await leaveWhileSent()).finish();
      const page = await showPage();
      expect(stored()).toMatchObject({ phase: "chat-error", error: null });
      await page.retryChat();
      expect(page.navigate).toHaveBeenCalledExactlyOnceWith({
        to: "/chat",
        search: { agentId: "new", conversationId: "chat", origin: "gateway" },
      });
      expect(stored()).toMatchObject({ phase: "draft", createdId: null, scope: null });
    });

    it("doesn't reach the draft of another HQ", async () => {
      const { hq, finish } = await leaveWhileSent();
      hq.gatewayId = "cellar";
      await showPage();
      await finish();
      expect(stored()).toMatchObject({ phase: "draft", createdId: null, draft: { name: "" } });
    });
  });
});

it("a draft comes back with its HQ, and one that may have been sent is only shown", async () => {
  const { hq } = startHq({ agentsCreate: () => Promise.reject(answerLost()) });
  const switchTo = async (gatewayId: string) => {
    hq.gatewayId = gatewayId;
    resetHqStores();
    await openDrafts(Promise.resolve({ hq: gatewayId, drafts: {} }));
    return showPage();
  };
  await switchTo("attic");
  updateCreationDraft({ name: "Scout" });
  await switchTo("cellar");
  expect(stored().draft.name).toBe("");
  const page = await switchTo("attic");
  expect(stored().draft.name).toBe("Scout");

  await page.submit();
  expect(stored().phase).toBe("uncertain");
  await switchTo("cellar");
  await switchTo("attic");
  expect(stored()).toMatchObject({
    phase: "draft",
    draft: { name: "" },
    previousUncertainDraft: { name: "Scout" },
  });
});

it("a draft comes back before a slow HQ has answered", async () => {
  const begin = () => openDrafts(Promise.resolve({ hq: "attic", drafts: {} }));
  startHq();
  await begin();
  await showNamedDraft();
  resetHqStores();
  await begin();
  startHq({ modelsList: () => new Promise(() => {}) });
  showPage();
  await expect.poll(() => stored().draft.name).toBe("Scout");
});

it("another person starts afresh, with what works of the agent defaults", async () => {
  startHq({
    settingsGet: async () => ({
      defaultModel: "paid/small",
      defaultFallbackModels: ["local/free", "other/locked", "paid/small", "local/free"],
    }),
  });
  const page = await showNamedDraft();
  const defaults = { model: "paid/small", fallbackModels: ["local/free"] };
  expect(stored().draft).toMatchObject(defaults);
  const free = page.view.getState().setup?.models[0];
  if (free) page.selectModel(free);
  const chosen = { model: "local/free", fallbackModels: ["paid/small"] };
  expect(stored().draft).toMatchObject(chosen);
  page.leave();

  const again = await showPage("[null,null,null]");
  again.meet('["ada","org","second"]');
  expect(stored().draft).toMatchObject({ name: "Scout", ...chosen });
  await showPage('["bob","org","third"]');
  expect(stored().draft).toMatchObject({ name: "", ...defaults });
});

it.each([
  ["modelsList", "catalog-error"],
  ["credentialsList", "credentials-error"],
])("no model is chosen while %s fails", async (method, status) => {
  startHq({ [method]: () => Promise.reject(new Error("No")) });
  const page = await showPage();
  expect([page.view.getState().setup?.status, stored().draft.model]).toEqual([status, ""]);
});

it.each([
  ["is lost", () => Promise.reject(answerLost())],
  ["doesn't come", () => new Promise(() => {})],
])(
  "a creation whose answer %s leaves a way out, and goes on by itself once it is known",
  async (_, send) => {
    vi.useFakeTimers();
    const late = Promise.withResolvers<object>();
    let agents = () => Promise.reject(new Error("HQ is not reachable."));
    startHq({
      agentsCreate: () => Promise.race([send(), late.promise]),
      agentsList: () => agents(),
    });
    const page = await showNamedDraft();
    page.submit();
    await vi.advanceTimersByTimeAsync(16_000);
    expect(stored()).toMatchObject({ phase: "uncertain", request: null });

    const made = { id: "new", name: "Scout" };
    agents = async () => [made] as never;
    late.resolve(made);
    await vi.advanceTimersByTimeAsync(16_000);
    vi.useRealTimers();
    expect(page.navigate).toHaveBeenCalledOnce();
    expect(stored().draft.name).toBe("");
  },
);
