// @vitest-environment happy-dom
import { act, cleanup, fireEvent, screen, within } from "@testing-library/react";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { BridgeApi } from "../../../shared/bridge-api.ts";
import type { ProviderFailure } from "../../../shared/chat-frames.ts";
import type { ConversationMessage } from "../../../shared/conversations.ts";
import { bootstrap, storedRun } from "../../chat-state/testing/fixtures.ts";
import { useUndoToastStore } from "../../lib/undo-toast-store.ts";
import { dates, openChat, plans, show } from "../../testing/open-chat.tsx";
import { after } from "../../testing/open-window.tsx";

const AT = "2026-01-05T10:00:00.000Z";
const LIMITED: ProviderFailure = {
  category: "rate_limit",
  provider: "openai",
  model: "openai/gpt-5",
  credentialSlot: "work",
  authMethod: "api_key",
  credentialRevision: 1,
  toolEffects: "none",
};

interface Scene {
  /** Null for an error without a record. */
  readonly failure?: Partial<ProviderFailure> | null;
  readonly message?: Partial<ConversationMessage>;
  readonly later?: readonly ConversationMessage[];
}

/** A chat whose run "r1" has failed. */
async function openFailed({ failure, message, later = [] }: Scene, answers?: Partial<BridgeApi>) {
  const window = await openChat(answers);
  const [user, reply] = storedRun("r1", 0, "Book it");
  const providerFailure = failure === null ? undefined : { ...LIMITED, ...failure };
  const events = [{ type: "error", error: "429 too many requests", providerFailure }];
  const failed = { ...reply, status: "failed", content: { type: "assistant", events } } as const;
  window.hq.c2 = bootstrap({ messages: [{ ...user, ...message }, failed, ...later] }, dates);
  await show(dates);
  return window;
}

const card = () => screen.getAllByRole("article", { name: "Agent's reply" })[0] as HTMLElement;
const offered = () => [...card().querySelectorAll("button:not([aria-expanded])")];
const click = async (name: string) => {
  fireEvent.click(screen.getByRole("button", { name }));
  await after(20);
};
const expired = (state: "renewed" | "revoked" | "failed_temporary"): Scene => ({
  failure: { category: "oauth_expired", refresh: { state, at: AT } },
});

beforeEach(() => vi.useFakeTimers());
afterEach(() => {
  cleanup();
  vi.useRealTimers();
});

test.each<[string, Scene, string, string[]]>([
  ["a limit", {}, "OpenAI is temporarily limiting", ["Try again"]],
  ["no record", { failure: null }, "The provider is temporarily limiting", []],
  ["tools that ran", { failure: { toolEffects: "unknown" } }, "may already have completed", []],
  [
    "a routine's run",
    { message: { origin: "routine" }, failure: { category: "new" } },
    "This reply failed.",
    [],
  ],
  ["a later run", { later: storedRun("r2", 2) }, "limiting", []],
  [
    "a new category",
    { failure: { category: "new" } },
    "failed. Your message is saved.",
    ["Try again"],
  ],
  ["no access", { failure: { category: "permission" } }, "to openai/gpt-5.", ["Review access"]],
  ["a renewal", expired("renewed"), "updated. Your message is saved.", ["Retry message"]],
  [
    "a failed renewal",
    expired("failed_temporary"),
    "sign-in. Your message is saved.",
    ["Try again"],
  ],
  ["a revocation", expired("revoked"), "needs attention", ["Sign in again"]],
])("the card after %s", async (_, scene, words, buttons) => {
  await openFailed(scene);
  expect(card().textContent).toContain(words);
  expect(card().textContent?.includes("saved")).toBe(words.includes("saved"));
  expect(offered().map(({ textContent }) => textContent)).toEqual(buttons);
});

test("a retry sends the message that began the run, until the HQ finds that unsafe", async () => {
  const questionAnswers = { toolCallId: "q", answers: [{ question: "When?", selected: ["Now"] }] };
  const [user] = storedRun("r1", 2, "the blue one");
  const apiError = { code: "validation_failed", error: "No", details: { reason: "unsafe_retry" } };
  const chatSend = vi
    .fn<BridgeApi["chatSend"]>()
    .mockRejectedValueOnce(new Error("broken"))
    .mockRejectedValueOnce(Object.assign(new Error("No"), { apiError }));
  vi.spyOn(console, "error").mockImplementationOnce(() => {});
  await openFailed(
    {
      message: { content: { type: "user", text: "Now", questionAnswers } },
      later: [{ ...user, id: "steer", deliveryKind: "steer" }],
    },
    { chatSend },
  );
  await click("Try again");
  expect(chatSend.mock.lastCall?.slice(2)).toEqual(["Now", undefined, questionAnswers, "r1"]);
  expect(card().textContent).toContain("The message was not sent again.");
  await click("Try again");
  expect(card().textContent).toContain("Some actions may already have completed.");
  expect(offered()).toEqual([]);
});

test("whoever has left the chat is told that the message was not sent again", async () => {
  const sending = Promise.withResolvers<never>();
  vi.spyOn(console, "error").mockImplementationOnce(() => {});
  await openFailed({}, { chatSend: () => sending.promise });
  await click("Try again");
  await show(plans);
  sending.reject(new Error("The agent is paused."));
  await after(20);
  expect(useUndoToastStore.getState().toast?.message).toBe(
    "Your message in “Dates”: The agent is paused.",
  );
});

test("a named key is repaired under its name; an unknown provider leads to the settings", async () => {
  let providers = [{ id: "openai", label: "OpenAI" }];
  const plugins = { runtime: async () => ({ providers, plugins: [] }) };
  const { history } = await openFailed({ failure: { category: "invalid_key" } }, {
    plugins,
  } as unknown as Partial<BridgeApi>);
  await click("Replace API key");
  expect(screen.getByLabelText<HTMLInputElement>("Key name").value).toBe("work");
  expect(screen.queryByRole("button", { name: /^Sign in/ })).toBeNull();
  await click("Cancel");

  providers = [];
  await click("Replace API key");
  expect(history.location.pathname).toBe("/settings/ai-providers");
});

test("a key that is saved after its dialog was closed spares the next dialog", async () => {
  const saving = Promise.withResolvers<void>();
  const plugins = { runtime: async () => ({ providers: [{ id: "openai", label: "OpenAI" }] }) };
  const credentialsSet = () => saving.promise;
  await openFailed({ failure: { category: "invalid_key" } }, {
    plugins,
    credentialsSet,
    credentialsCheckKey: async () => ({ result: "accepted", checkedAt: AT }),
  } as unknown as Partial<BridgeApi>);
  const key = () => screen.getByLabelText<HTMLInputElement>("API key");
  await click("Replace API key");
  fireEvent.change(key(), { target: { value: "first" } });
  await click("Save the key");
  await click("Close");
  await click("Replace API key");
  fireEvent.change(key(), { target: { value: "second" } });
  saving.resolve();
  await after(20);
  expect(key().value).toBe("second");
  await click("Close");
  expect(card().textContent).toContain("OpenAI accepted the key.");
});

test("a run that used a key while it was checked is repaired under the key that is stored", async () => {
  const plugins = { runtime: async () => ({ providers: [{ id: "openai", label: "OpenAI" }] }) };
  const failure = { category: "invalid_key", credentialSlot: "being_checked_1" };
  const credentialsList = async () => ["openai-api-key:work"];
  await openFailed({ failure }, { plugins, credentialsList } as unknown as Partial<BridgeApi>);
  await click("Replace API key");
  expect(screen.getByLabelText<HTMLInputElement>("Key name").value).toBe("work");
});

test("the repair tells of an HQ that is slow to answer, and of one that doesn't", async () => {
  const slow = Promise.withResolvers<never>();
  const runtime = vi.fn(async () => ({ providers: [{ id: "openai", label: "OpenAI" }] }));
  const { history } = await openFailed({ failure: { category: "invalid_key" } }, {
    plugins: { runtime },
  } as unknown as Partial<BridgeApi>);
  runtime.mockReturnValueOnce(slow.promise);
  await click("Replace API key");
  await after(500);
  const dialog = within(screen.getByRole("dialog", { name: "Connect to OpenAI" }));
  dialog.getByText("Asking your HQ…");

  slow.reject(new Error("The HQ does not answer yet. Try again."));
  await after(20);
  dialog.getByText("The AI providers could not be read.");
  expect(history.location.pathname).toBe("/chat");
  await click("Try again");
  expect(screen.getByLabelText<HTMLInputElement>("Key name").value).toBe("work");
});

test("an outdated application looks for its update and restarts with it", async () => {
  const { emit, calls } = await openFailed(
    { failure: { category: "client_outdated" } },
    {
      updateCheck: async () => ({ state: "downloading", version: "2.0.0" }),
      updateRestart: async () => true,
    },
  );
  await click("Check for updates");
  screen.getByText(/^Downloading orvanta 2.0.0\./);
  act(() => emit("onUpdateFailed"));
  const line = screen.getByText(/^The download of orvanta 2.0.0 did not finish/);
  act(() => emit("onUpdateDownloaded", { version: "2.0.0" }));
  expect(line.textContent).toBe("");
  fireEvent.click(within(card()).getByRole("button", { name: "Restart to update" }));
  expect(calls).toContainEqual(["updateRestart"]);
});
