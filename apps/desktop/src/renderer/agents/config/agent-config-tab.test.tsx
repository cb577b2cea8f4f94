// @vitest-environment happy-dom
import { act, cleanup, fireEvent, render, screen } from "@testing-library/react";
import { afterEach, expect, it } from "vitest";
import type { AgentConfig, AgentPatch, AgentRecord } from "../../../shared/agents.ts";
import type { BridgeApi } from "../../../shared/bridge-api.ts";
import type { ChannelRecord } from "../../../shared/integrations.ts";
import { useAgentsStore } from "../../hq-state/agents-store.ts";
import { useChannelsStore } from "../../hq-state/channels-store.ts";
import { resetHqStores } from "../../lib/hq-store.ts";
import { useUndoToastStore } from "../../lib/undo-toast-store.ts";
import { installFakeBridge } from "../../testing/fake-bridge.ts";
import { TooltipProvider } from "../../ui/tooltip.tsx";
import { AgentConfigTab } from "./agent-config-tab.tsx";

afterEach(cleanup);

/**
 * Reads the agent from the store, so a save or a change made elsewhere reaches the cards as new
 * props. Until the agents are loaded there is none, and nothing is drawn.
 */
function Tab() {
  const [agent] = useAgentsStore(({ agents }) => agents);
  return (
    agent && <AgentConfigTab agent={agent} messagingSupported onBrowserToolEnabled={() => {}} />
  );
}

/** The tab over an HQ that answers each save when the test says so. */
async function openTab(config: AgentConfig | null = {}, mode = "local") {
  // The stores outlive a single test, and drafts or agents of the one before would show up in this
  // one.
  resetHqStores();
  let agent = { id: "a1", name: "Ada", status: "active", config } as AgentRecord;
  const patches: AgentPatch[] = [];
  // One entry for each save that has reached the HQ and has no answer yet, oldest first.
  const waiting: PromiseWithResolvers<void>[] = [];
  installFakeBridge({
    agentsList: async () => [agent],
    async agentsUpdate(_: string, patch: AgentPatch) {
      const turn = Promise.withResolvers<void>();
      patches.push(patch);
      waiting.push(turn);
      // A refusal throws here, so the agent below stays as it was. An accepted patch replaces
      // whole fields of the configuration, without merging inside them.
      await turn.promise;
      agent = { ...agent, config: { ...agent.config, ...patch } };
      return agent;
    },
    gatewayConnectionGet: async () => ({ profile: { mode } }),
    plugins: {
      runtime: async () => ({ providers: ["a", "b", "c"].map((id) => ({ id, label: id })) }),
    },
  } as unknown as Partial<BridgeApi>);
  await useAgentsStore.getState().loadAgents();
  const show = () => act(async () => render(<Tab />, { wrapper: TooltipProvider }));
  await show();
  const answer = async (settle: (turn: PromiseWithResolvers<void>) => void) => {
    // A queued save reaches the bridge only after the one before it is settled, so the answer has
    // to wait until there is something to answer.
    await act(() => expect.poll(() => waiting).not.toEqual([]));
    // Takes out just the oldest save, which lets a test accept one and refuse the next.
    await act(async () => waiting.splice(0, 1).forEach(settle));
  };
  return {
    patches,
    show,
    /** Changes it elsewhere. */
    set(change: Partial<AgentRecord>) {
      // A configuration given here replaces the whole former one, so fields that the test leaves
      // out are gone.
      agent = { ...agent, ...change };
      return act(useAgentsStore.getState().loadAgents);
    },
    accept: () => answer((turn) => turn.resolve()),
    refuse: () => answer((turn) => turn.reject(new Error("No."))),
  };
}

const button = (name: string | RegExp) => screen.getByRole("button", { name });
const press = (name: string | RegExp) => fireEvent.click(button(name));
const field = (label: string) => screen.getByLabelText<HTMLInputElement>(label);
const type = (label: string, value: string) =>
  fireEvent.change(field(label), { target: { value } });

it("quick changes of a scope go one by one, and a refusal takes back only its own", async () => {
  const { patches, accept, refuse } = await openTab({ providers: [] });
  press(/No providers \(agent blocked\)/);
  // The three choices come before any answer, yet the card already counts all of them.
  for (const id of ["a", "b", "c"]) type("Add provider...", id);
  expect(button(/^Providers/).textContent).toContain("3 selected");
  await accept();
  await refuse();
  await accept();
  // The second save is refused, so the third is built on what the HQ holds by then: "a" was
  // accepted, "b" was not, and adding "c" gives "a" and "c". Sending lists worked out at the time
  // of the click would have brought "b" back.
  expect(patches.map(({ providers }) => providers)).toEqual([["a"], ["a", "b"], ["a", "c"]]);
  const chips = screen.getAllByRole("button", { name: /^Remove/ });
  expect(chips.map((chip) => chip.getAttribute("aria-label"))).toEqual(["Remove a", "Remove c"]);
  expect(screen.getByRole("alert").textContent).toBe("Could not save. No.");
});

it("the first provider that is chosen leaves the agent those of its own models", async () => {
  const { patches, accept } = await openTab({ model: "a/big", fallbackModels: ["b/x", "a/small"] });
  press(/^Providers/);
  type("Add provider...", "c");
  await accept();
  // Without a list the agent may use every provider, and a list of "c" alone would cut off its own
  // models. The models give "a", "b" and "a" again, which is named once, and then comes the
  // choice.
  expect(patches).toEqual([{ providers: ["a", "b", "c"] }]);
});

it("a shell for an agent that everybody may write to is told of, before and after it is saved", async () => {
  const { accept } = await openTab({ tools: [] });
  const rule = { condition: { type: "default" }, agentId: "a1", allowList: [], denyList: [] };
  const channels = [{ name: "Bot", routing: [rule] }] as unknown as ChannelRecord[];
  // Has to follow openTab, which resets the stores. The rule has no lists that would limit who may
  // write.
  act(() => useChannelsStore.setState({ channels }));
  const warning = () => screen.queryByText(/^Anyone can message this agent on Bot/);
  expect(warning()).toBeNull();
  press(/^Tools/);
  fireEvent.click(screen.getByLabelText("Select all"));
  // The draft alone is enough for the warning, so it can be read before the shell is given out.
  expect(warning()).not.toBeNull();
  press("Save");
  await accept();
  expect(warning()).not.toBeNull();
});

it("what was assigned is there when the tab is left and opened again before it is saved", async () => {
  const { patches, accept, show } = await openTab({ providers: ["a"] });
  press(/^Providers/);
  type("Add provider...", "b");
  // Leaves the tab while the save of "b" has no answer. The assignment must therefore live outside
  // the component.
  cleanup();
  await show();
  expect(button(/^Providers/).textContent).toContain("2 selected");
  press(/^Providers/);
  type("Add provider...", "c");
  // The first answer settles "b", the second "c", which was queued after the tab had been opened
  // again.
  await accept();
  await accept();
  expect(patches.at(-1)).toEqual({ providers: ["a", "b", "c"] });
  expect(button(/^Providers/).textContent).toContain("3 selected");
});

it("the outcome of a save belongs to its card, whichever is open by then", async () => {
  const { accept, refuse } = await openTab();
  press(/^System Prompt/);
  type("System Prompt", "In verse.");
  press("Save");
  press(/^Swarm/);
  type("Max run seconds", "30");
  // By now Swarm is the open card, so the failure must appear in the header of the closed prompt
  // card.
  await refuse();
  expect(button(/^System Prompt/).textContent).toContain("Could not save. No.");

  press(/^System Prompt/);
  // A refused save keeps the text that was typed, ready to be sent again.
  expect(field("System Prompt").value).toBe("In verse.");
  press("Save");
  press(/^Swarm/);
  await accept();
  expect(button(/^System Prompt/).textContent).toContain("In verse.");
  // The late success closes no card but its own, and the Swarm draft has outlived being closed and
  // opened again.
  expect(field("Max run seconds").value).toBe("30");
});

it("changed tools ask for a restart until the agent has had one, or has its tools back", async () => {
  const { accept, show, set } = await openTab({ tools: ["bash", "read"] });
  const notes = () => screen.queryAllByText(/restart the agent to apply changes/);
  const save = async () => {
    press(/^Tools/);
    fireEvent.click(screen.getByLabelText("Select all"));
    press("Save");
    await accept();
  };
  await save();
  expect(button(/^Tools/).getAttribute("aria-expanded")).toBe("false");
  // The reminder is still there after the tab is drawn anew, so it is not kept in the card.
  cleanup();
  await show();
  expect(notes()).toHaveLength(1);
  // The same two tools in another order count as having the old tools back.
  await set({ config: { tools: ["read", "bash"] } });
  expect(notes()).toEqual([]);
  await save();
  expect(notes()).toHaveLength(1);
  // Going from disabled to active is what counts as the restart.
  await set({ status: "disabled" });
  await set({ status: "active" });
  expect(notes()).toEqual([]);
});

it.each(["after", "right before"])(
  "a save that is refused %s the tab is left is told in a toast",
  async (when) => {
    // A toast left from the case before would pass for the one expected here.
    useUndoToastStore.getState().dismiss();
    const { refuse } = await openTab();
    press(/^System Prompt/);
    press("Save");
    // In the other case the refusal reaches the open card first, and the tab is left just after
    // it. The message must be told in a toast both times.
    if (when === "after") cleanup();
    await refuse();
    cleanup();
    expect(useUndoToastStore.getState().toast?.message).toBe("Ada could not be changed: No.");
  },
);

it("a card saves what was changed in it, and leaves or names what was changed elsewhere", async () => {
  const { patches, accept, set } = await openTab({ messaging: { send: true, receive: true } });
  press(/^Messages/);
  fireEvent.click(screen.getByLabelText("Can message other agents"));
  // The user has changed only the sending, and someone else turns off the receiving meanwhile. The
  // save below carries both changes, not the old value of the box that was left alone.
  await set({ config: { messaging: { send: true, receive: false }, systemPrompt: "Theirs" } });
  press("Save");
  await accept();
  expect(patches).toEqual([{ messaging: { send: false, receive: false } }]);

  press(/^System Prompt/);
  type("System Prompt", "Ours");
  await set({ config: { systemPrompt: "Newer" } });
  press("Save");
  // A text cannot be merged like the two boxes. The first press therefore sends nothing and names
  // the newer text, and the second one replaces it.
  await screen.findByText(/Save again to replace the new text: “Newer”/);
  press("Save");
  await accept();
  expect(patches.at(-1)).toEqual({ systemPrompt: "Ours" });
});

it("an agent that is listed without its configuration has nothing to save", async () => {
  // Null has to be passed outright, since leaving the argument out would give an empty
  // configuration, which can be edited.
  await openTab(null);
  expect(document.body.textContent).toMatch(/^Agent configuration is not available\./);
  expect(screen.queryAllByRole("button")).toEqual([]);
});

it("what is typed while a save runs stays in the open card", async () => {
  const { accept } = await openTab();
  press(/^System Prompt/);
  type("System Prompt", "One.");
  press("Save");
  // The save under way carries "One.", and its success must neither close the card nor put the
  // saved text over the longer one.
  type("System Prompt", "One. Two.");
  await accept();
  expect(field("System Prompt").value).toBe("One. Two.");
});

it("the swarm is sent with its valid caps only, and with the HQ's own keys of sub-agents", async () => {
  const subagents = { depth: 2 } as NonNullable<AgentConfig["subagents"]>;
  const { patches, accept } = await openTab({
    swarm: { enabled: false, maxRunSeconds: 60 },
    subagents,
  });
  press(/^Swarm/);
  fireEvent.click(screen.getByLabelText(/^Enable swarm/));
  // Spaces around a number are fine. The next two texts are refused rather than read as 1 or 1000,
  // since a comma or a dot means different things in different countries.
  type("Max concurrent workers", " 12 ");
  type("Max workers per run", "1,5");
  type("Max steers per worker", "1.000");
  expect(screen.getAllByText("Not a whole number above 0. The HQ default applies.")).toHaveLength(
    2,
  );
  type("Allowed models (comma-separated, optional)", "a, b, a ,,c");
  press("Save");
  await accept();
  // The refused caps are missing, and the run time that nobody touched is sent along. The switch
  // goes to the sub-agents, where the depth stays, and the swarm's own old switch is not sent.
  expect(patches).toEqual([
    {
      swarm: { maxConcurrentWorkers: 12, maxRunSeconds: 60, allowedModels: ["a", "b", "c"] },
      subagents: { depth: 2, enabled: true },
    },
  ]);
});

// The agent here is a1, so the first folder is its default and shows as empty, with nothing to
// open. A remote HQ's folder is shown, but this computer can neither open nor browse it.
it.each([
  ["local", "C:\\hq\\workspaces\\a1\\", "", ["Browse…"]],
  ["local", "/hq/workspaces/a2", "/hq/workspaces/a2", ["Open in Finder", "Browse…"]],
  ["relay", "/srv/notes", "/srv/notes", []],
])(
  "on a %s HQ the folder %s shows as '%s' and offers %j",
  async (mode, workspace, shown, offers) => {
    await openTab({ workspace }, mode);
    press(/^Working Directory/);
    expect(field("Working Directory").value).toBe(shown);
    const isOffered = (name: string) => screen.queryByRole("button", { name });
    expect(["Open in Finder", "Browse…"].filter(isOffered)).toEqual(offers);
  },
);
