// @vitest-environment happy-dom
import {
  createMemoryHistory,
  createRootRoute,
  createRouter,
  RouterProvider,
} from "@tanstack/react-router";
import { act, cleanup, fireEvent, render, screen } from "@testing-library/react";
import type { ReactNode } from "react";
import { afterEach, describe, expect, onTestFinished, test, vi } from "vitest";
import type { AgentRecord } from "../../../shared/agents.ts";
import type { ChannelRecord, RoutingCondition, TelegramBot } from "../../../shared/integrations.ts";
import { ignoreStrayPresses } from "../../hands/stray-presses.ts";
import { mindWhatGoes } from "../../hands/what-goes.ts";
import { useAgentsStore } from "../../hq-state/agents-store.ts";
import { useChannelsStore } from "../../hq-state/channels-store.ts";
import { resetHqStores } from "../../lib/hq-store.ts";
import { useUndoToastStore } from "../../lib/undo-toast-store.ts";
import { answerLost, installFakeBridge } from "../../testing/fake-bridge.ts";
import { TooltipProvider } from "../../ui/tooltip.tsx";
import { ConnectionBadge } from "./connected-agents.tsx";
import { Rules } from "./detail/rules.tsx";
import { firstRule } from "./routing-rules.ts";
import { NewTelegramWizard } from "./wizards/new-telegram-wizard.tsx";
import { NewWhatsAppWizard } from "./wizards/new-whatsapp-wizard.tsx";
import { PasteToken, RestrictSenders } from "./wizards/telegram-steps.tsx";

afterEach(cleanup);

const store = () => useChannelsStore.getState();
const ruleFor = (agentId: string) => firstRule({ type: "default" }, agentId);
const block = (id: string) =>
  store().updateChannel("bot", (now) => ({ globalDenyList: [...now.globalDenyList, id] }));

async function hqWithChannel() {
  const channel: ChannelRecord = {
    name: "bot",
    adapter: "telegram",
    registeredAt: "2026-01-01T00:00:00Z",
    globalDenyList: [],
    routing: [ruleFor("a"), ruleFor("b")],
  };
  const hq = { channel, readsFail: false, answersAreLost: false };
  resetHqStores();
  installFakeBridge({
    async channelsList() {
      if (hq.readsFail) throw new Error("HQ not running");
      return [hq.channel];
    },
    async channelsUpdate(_name, patch) {
      hq.channel = { ...hq.channel, ...patch };
      if (hq.answersAreLost) throw answerLost();
    },
  });
  await store().loadChannels();
  return hq;
}

test("no write undoes another: not side by side, nor one that was made elsewhere", async () => {
  const hq = await hqWithChannel();
  await Promise.all([block("1"), block("2")]);
  hq.answersAreLost = true;
  await block("3");

  hq.channel = { ...hq.channel, globalDenyList: [...hq.channel.globalDenyList, "elsewhere"] };
  await block("4");
  hq.readsFail = true;
  await expect(block("refused")).rejects.toThrow("HQ not running");
  expect(hq.channel.globalDenyList).toEqual(["1", "2", "3", "elsewhere", "4"]);
});

test("a change that was saved shows also when the list can't be read again", async () => {
  const hq = await hqWithChannel();
  const update = window.api.channelsUpdate;
  vi.spyOn(window.api, "channelsUpdate").mockImplementation(async (...change) => {
    await update(...change);
    hq.readsFail = true;
  });
  await block("1");
  expect(store()).toMatchObject({
    channels: [{ globalDenyList: ["1"] }],
    error: "HQ not running",
  });
});

function RulesOfBot() {
  const channel = useChannelsStore(({ channels }) => channels[0]);
  return channel && <Rules channel={channel} />;
}

test("a rule with a condition that only a newer HQ knows leaves the screen whole", async () => {
  const hq = await hqWithChannel();
  const condition = { type: "keyword", words: ["tea"] } as unknown as RoutingCondition;
  hq.channel = { ...hq.channel, routing: [firstRule(condition, "a")] };
  await store().loadChannels();
  render(<RulesOfBot />, { wrapper: TooltipProvider });
  screen.getByText("Custom condition");
});

test("a rule that was removed elsewhere doesn't take the next one with it", async () => {
  const hq = await hqWithChannel();
  render(<RulesOfBot />, { wrapper: TooltipProvider });
  hq.channel = { ...hq.channel, routing: [ruleFor("b")] };
  fireEvent.click(screen.getByRole("button", { name: "Remove rule 1" }));
  await screen.findByText(/The rules have changed since you opened this page/);
  expect(hq.channel.routing).toEqual([ruleFor("b")]);
  // Now it stands there as it is, to be tried again.
  await expect.poll(() => screen.queryByRole("button", { name: "Remove rule 2" })).toBeNull();
});

test("a change that fails after its page was left is told in a toast", async () => {
  const hq = await hqWithChannel();
  const page = render(<RulesOfBot />, { wrapper: TooltipProvider });
  hq.readsFail = true;
  fireEvent.click(screen.getByRole("button", { name: "Remove rule 1" }));
  page.unmount();
  await expect
    .poll(() => useUndoToastStore.getState().toast?.message)
    .toBe("bot: Could not remove the rule. HQ not running");
});

test("the second click of a double click doesn't remove the rule that has moved up", async () => {
  ignoreStrayPresses(window);
  // Both come at once, however busy the computer is.
  vi.useFakeTimers({ toFake: ["performance"] });
  onTestFinished(() => void vi.useRealTimers());
  const hq = await hqWithChannel();
  render(<RulesOfBot />, { wrapper: TooltipProvider });
  for (const detail of [1, 2]) {
    const remove = screen.getByRole("button", { name: "Remove rule 1" });
    fireEvent.pointerDown(remove);
    await act(async () => fireEvent.click(remove, { detail }));
  }
  expect(hq.channel.routing).toEqual([ruleFor("b")]);
});

test("a retry that fails again keeps the keyboard, so that another Enter removes no rule", async () => {
  await hqWithChannel();
  const agentsList = vi.fn(() => Promise.reject(new Error("HQ not running")));
  Object.assign(window.api, { agentsList });
  mindWhatGoes(document);
  render(<RulesOfBot />, { wrapper: TooltipProvider });
  await act(() => useAgentsStore.getState().loadAgents());
  const retry = screen.getByRole("button", { name: "Try again" });
  retry.focus();
  fireEvent.click(retry);
  expect(retry.isConnected).toBe(false);
  const again = await screen.findByRole("button", { name: "Try again" });
  expect(document.activeElement).toBe(again);
});

test("a new rule keeps its agent, and when that is gone leads to no other by itself", async () => {
  const hq = await hqWithChannel();
  const [ada, bob] = ["Ada", "Bob"].map((name) => ({ id: name, name, status: "active" }));
  const listAgents = (...agents: unknown[]) =>
    act(() => useAgentsStore.setState({ agents: agents as AgentRecord[], loading: false }));
  const openPanel = () => {
    cleanup();
    render(<RulesOfBot />, { wrapper: TooltipProvider });
    fireEvent.click(screen.getByRole("button", { name: "Add routing rule" }));
    return screen.getByLabelText<HTMLSelectElement>("Route to agent");
  };
  listAgents(ada, bob);
  openPanel();
  fireEvent.change(screen.getByLabelText(/^Sender IDs/), { target: { value: "7" } });
  listAgents(bob);
  expect(openPanel().value).toBe("");
  listAgents(ada, bob);
  const first = openPanel();
  expect(first.value).toBe("Ada");
  const trigger = screen.getByLabelText("Who triggers this rule?");
  fireEvent.change(trigger, { target: { value: "default" } });
  fireEvent.click(screen.getByRole("button", { name: "I understand, allow everyone" }));
  expect(screen.queryByText("This will allow anyone to message this agent.")).toBeNull();
  fireEvent.change(first, { target: { value: "Bob" } });
  screen.getByText("This will allow anyone to message this agent.");
  fireEvent.change(trigger, { target: { value: "sender" } });
  expect(openPanel().value).toBe("Bob");
  const button = (name: string) => screen.getByRole<HTMLButtonElement>("button", { name });
  listAgents(ada);
  expect(button("Add rule").disabled).toBe(true);

  // Till it is there, a move would be made in a list that is about to change.
  listAgents(bob);
  fireEvent.click(button("Add rule"));
  expect(button("Move rule 1 down").disabled).toBe(true);
  const elsewhere = document.body.appendChild(document.createElement("input"));
  elsewhere.focus();
  await expect.poll(() => hq.channel.routing.at(-1)?.agentId).toBe("Bob");
  await expect.poll(() => button("Move rule 1 down").disabled).toBe(false);
  expect(screen.queryByLabelText("Route to agent")).toBeNull();
  expect(document.activeElement).toBe(elsewhere);
});

test("a new rule that is taken up again shows why it can't be added yet", async () => {
  await hqWithChannel();
  const openPanel = () => {
    cleanup();
    render(<RulesOfBot />, { wrapper: TooltipProvider });
    fireEvent.click(screen.getByRole("button", { name: "Add routing rule" }));
  };
  openPanel();
  fireEvent.click(screen.getByRole("button", { name: /^Advanced/ }));
  fireEvent.change(screen.getByLabelText(/^Always block/), { target: { value: "@ada" } });
  openPanel();
  screen.getByText(/^"@ada" is not a Telegram ID/);
});

test.each([
  [{ loading: true, error: null }, 0],
  [{ loading: false, error: "HQ not running" }, 0],
  [{ loading: false, error: null }, 2],
])("with the agents at %j, %i rules are flagged", async (agents, flagged) => {
  await hqWithChannel();
  useAgentsStore.setState(agents);
  render(<RulesOfBot />, { wrapper: TooltipProvider });
  expect(screen.queryAllByText("Agent not found")).toHaveLength(flagged);
});

test.each([
  [["here"], "Connected"],
  [["here", "gone"], "Agent not found"],
  [["here", "off"], "Agent disabled"],
  [[], "No agent"],
])("a messaging app with rules for %j reads %j", async (agentIds, text) => {
  const { channel } = await hqWithChannel();
  const agents = [
    { id: "here", status: "active" },
    { id: "off", status: "disabled" },
  ] as AgentRecord[];
  useAgentsStore.setState({ agents, loading: false, error: null });
  render(<ConnectionBadge channel={{ ...channel, routing: agentIds.map(ruleFor) }} />);
  screen.getByText(text);
});

test("a token stays as it is checked, and after its step was left an answer moves nothing", async () => {
  const check = Promise.withResolvers<TelegramBot>();
  const { calls } = installFakeBridge({ channelsVerifyTelegramToken: () => check.promise });
  const onVerified = vi.fn();
  const step = render(
    <PasteToken token=" 1:a " onChange={vi.fn()} onVerified={onVerified} onBack={vi.fn()} />,
  );
  fireEvent.click(screen.getByRole("button", { name: "Verify and continue" }));
  expect(screen.getByLabelText<HTMLInputElement>("Bot token").readOnly).toBe(true);
  step.unmount();
  check.resolve({ username: "a_bot", firstName: "A" });
  await check.promise;
  expect(calls).toEqual([["channelsVerifyTelegramToken", "1:a"]]);
  expect(onVerified).not.toHaveBeenCalled();
});

const press = (name: string | RegExp) =>
  act(async () => fireEvent.click(screen.getByRole("button", { name })));

async function openWizard(component: () => ReactNode) {
  cleanup();
  const routeTree = createRootRoute({ component });
  const router = createRouter({ routeTree, history: createMemoryHistory() });
  await act(async () => render(<RouterProvider router={router as never} />));
}

test("whoever cancels after the scan leaves no keys of the WhatsApp account behind", async () => {
  resetHqStores();
  const credentials = new Set(["whatsapp-auth:other:session", "channel:bot:token"]);
  installFakeBridge({
    whatsappStartPairing: async (id) => void credentials.add(`whatsapp-auth:${id}:session`),
    credentialsList: async () => [...credentials],
    credentialsRemove: async (name) => void credentials.delete(name),
  });
  await openWizard(NewWhatsAppWizard);
  await press("Continue");
  await screen.findByLabelText("Connection Name");
  expect(credentials.size).toBe(3);
  for (const name of ["Back", "Back", "Cancel"]) await press(name);
  await expect
    .poll(() => [...credentials])
    .toEqual(["whatsapp-auth:other:session", "channel:bot:token"]);
});

test("a Telegram sender is a number: a name would let nobody in", () => {
  const onConnect = vi.fn();
  const step = (ids: string) => (
    <RestrictSenders
      {...{ ids, onConnect, failure: null, connecting: false }}
      onChange={() => {}}
      onBack={() => {}}
    />
  );
  const { rerender } = render(step("7, @mira"));
  screen.getByText('"@mira" is not a Telegram ID. An ID is a number, such as 123456789.');
  fireEvent.click(screen.getByRole("button", { name: "Connect bot" }));
  expect(onConnect).not.toHaveBeenCalled();
  rerender(step("7, -100123"));
  fireEvent.click(screen.getByRole("button", { name: "Connect bot" }));
  expect(onConnect).toHaveBeenCalledOnce();
});

describe("the Telegram wizard", () => {
  const type = (label: string, value: string) =>
    fireEvent.change(screen.getByLabelText(label), { target: { value } });
  const field = (label: string) => screen.getByLabelText<HTMLInputElement>(label);

  const reopen = () => openWizard(NewTelegramWizard);

  async function openAtToken() {
    await reopen();
    await press(/I already have a bot token/);
  }

  /** Up to the last step, which connects the bot. */
  async function answerAll(channelsCreate: () => Promise<void>) {
    resetHqStores();
    const agent = { id: "a", name: "Robin", status: "active" } as AgentRecord;
    installFakeBridge({
      agentsList: async () => [agent],
      channelsList: async () => [],
      channelsVerifyTelegramToken: async () => ({ username: "a_bot", firstName: "A" }),
      channelsCreate,
    });
    await openAtToken();
    type("Bot token", "1:a");
    for (const name of ["Verify and continue", "Continue", "Robin", "Continue"]) await press(name);
    type("Allowed user IDs (comma-separated)", "7");
  }

  test("comes back as it was left, until it is cancelled or another HQ is in use", async () => {
    await answerAll(vi.fn());
    await reopen();
    expect(field("Allowed user IDs (comma-separated)").value).toBe("7");
    for (let step = 0; step < 4; step += 1) await press("Back");
    fireEvent.click(screen.getByRole("link", { name: "Cancel" }));
    await openAtToken();
    expect(field("Bot token").value).toBe("");
    type("Bot token", "1:a");
    act(resetHqStores);
    await openAtToken();
    expect(field("Bot token").value).toBe("");
  });

  test("shows whoever returns meanwhile that the bot is being connected, and what became of it", async () => {
    let answer = Promise.withResolvers<void>();
    await answerAll(() => answer.promise);
    await press("Connect bot");
    await reopen();
    expect(screen.getByRole("button", { name: "Connecting…" })).toHaveProperty("disabled", true);
    await act(async () => answer.reject(new Error("HQ not running")));
    answer = Promise.withResolvers();
    await press("Connect bot");
    await act(async () => answer.reject(new Error("HQ not running")));
    screen.getByText("Error: HQ not running");
    await press("Back");
    await press("Continue");
    expect(screen.queryByText("Error: HQ not running")).toBeNull();
    answer = Promise.withResolvers();
    await press("Connect bot");
    await reopen();
    await act(async () => answer.resolve());
    screen.getByText("You're all set!");
    await reopen();
    screen.getByText("Connect Telegram");

    answer = Promise.withResolvers();
    await answerAll(() => answer.promise);
    await press("Connect bot");
    cleanup();
    await act(async () => answer.resolve());
    await reopen();
    screen.getByText("Connect Telegram");
  });

  test("asks for another agent when the chosen one is gone", async () => {
    const create = vi.fn();
    await answerAll(create);
    const other = { id: "b", name: "Ada", status: "active" } as AgentRecord;
    act(() => useAgentsStore.setState({ agents: [other] }));
    await press("Connect bot");
    screen.getByText("Choose your assistant");
    screen.getByText("The agent you chose was disabled or removed. Choose another one.");
    expect(create).not.toHaveBeenCalled();
  });
});

test("no “Cancel” is offered once a bot for everyone is on its way", () => {
  const step = (connecting: boolean) => (
    <RestrictSenders
      {...{ ids: "", failure: null, connecting }}
      onChange={() => {}}
      onConnect={() => {}}
      onBack={() => {}}
    />
  );
  const { rerender } = render(step(false));
  fireEvent.click(screen.getByRole("button", { name: /^Skip/ }));
  rerender(step(true));
  expect(screen.getByRole<HTMLButtonElement>("button", { name: "Cancel" }).disabled).toBe(true);
});
