// @vitest-environment happy-dom
import { act, cleanup, fireEvent, render, screen } from "@testing-library/react";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { HeldAction, HeldActionAnswer } from "../../shared/connected-accounts.ts";
import type { GatewayConnectionStatus } from "../../shared/hq.ts";
import { useConnectedAccountsStore } from "../hq-state/connected-accounts-store.ts";
import { resetHqStores } from "../lib/hq-store.ts";
import { useUndoToastStore } from "../lib/undo-toast-store.ts";
import { installFakeBridge } from "../testing/fake-bridge.ts";
import { REMOTE_LINE } from "./account-words.ts";
import { ConfirmCard } from "./confirm-card.tsx";
import { ServiceCard } from "./service-card.tsx";

const HOUR = 3_600_000;
const after = (ms: number) => act(() => vi.advanceTimersByTimeAsync(ms));
const buttons = () => screen.queryAllByRole("button").map(({ textContent }) => textContent);

const held = (fields: object = {}) =>
  ({
    id: "a",
    title: "Mail Ada",
    effect: "send",
    status: "pending",
    expiresAt: new Date(Date.now() + HOUR + 61_000).toISOString(),
    ...fields,
  }) as HeldAction;

beforeEach(() => {
  vi.useFakeTimers();
  resetHqStores();
});
afterEach(() => {
  cleanup();
  vi.useRealTimers();
});

test("a held action takes a yes once its fields are there, and expires by the HQ's clock", async () => {
  const detail = Promise.withResolvers<HeldActionAnswer>();
  installFakeBridge({ connectedAccountsAction: () => detail.promise });
  useConnectedAccountsStore.setState({ serverOffset: HOUR });
  render(<ConfirmCard action={held()} place="needs-you" />);
  const yes = screen.getByRole<HTMLButtonElement>("button", { name: "Send: Mail Ada" });
  expect(yes.disabled).toBe(true);
  detail.resolve({ ok: true, detail: { actionId: "a", digest: "d", fields: [] } });
  await after(0);
  expect(yes.disabled).toBe(false);
  expect(screen.getByText("2 minutes left")).toBeTruthy();
  await after(2000);
  expect(screen.getByText("Less than a minute left")).toBeTruthy();
  await after(60_000);
  expect(screen.getByRole("status").textContent).toBe("Not sent");
  expect(buttons()).toEqual([]);
});

test("no action asks anew or is called undone for its time while the yes to it is on its way", async () => {
  const answer = Promise.withResolvers<never>();
  const detail = { actionId: "a", digest: "d", fields: [] };
  installFakeBridge({
    connectedAccountsAction: async () => ({ ok: true, detail }),
    connectedAccountsCommand: () => answer.promise,
  });
  const action = held({ expiresAt: new Date(Date.now() + 5000).toISOString() });
  render(<ConfirmCard action={action} place="needs-you" />);
  await after(0);
  const yes = () => screen.getByRole<HTMLButtonElement>("button", { name: "Send: Mail Ada" });
  fireEvent.click(yes());
  cleanup();
  render(<ConfirmCard action={action} place="chat" />);
  await after(60_000);
  expect(yes().disabled).toBe(true);
  expect(screen.queryByText("Not sent")).toBeNull();
  expect(buttons()).toEqual(["Send", "Don't send"]);
  answer.reject(new Error("Refused."));
  await after(0);
  screen.getByText("Not sent");
});

test.each([false, true])(
  "a yes takes the keyboard when it is answered, unless the user types: %s",
  async (types) => {
    const answer = Promise.withResolvers<"done">();
    const detail = { actionId: "a", digest: "d", fields: [] };
    installFakeBridge({ connectedAccountsAction: async () => ({ ok: true, detail }) });
    useConnectedAccountsStore.setState({ answer: () => answer.promise });
    const card = (action: HeldAction) => (
      <>
        <ConfirmCard action={action} place="chat" />
        <textarea />
      </>
    );
    const { rerender } = render(card(held()));
    await after(0);
    const yes = screen.getByRole("button", { name: "Send: Mail Ada" });
    yes.focus();
    fireEvent.click(yes);
    if (types) screen.getByRole("textbox").focus();
    answer.resolve("done");
    await after(0);
    rerender(card(held({ status: "sent" })));
    expect(document.activeElement).toBe(screen.getByRole(types ? "textbox" : "status"));
  },
);

test.each([
  [{ effect: "pay" }, "Update the app to answer this request"],
  [{ status: "new" }, "Update the app to answer this request"],
  [{ status: "sent", effect: "delete" }, "Deleted"],
  [{ status: "unknown" }, "May have been sent. Check the account before you try again."],
])("an action with %j asks nothing", (fields, text) => {
  render(<ConfirmCard action={held(fields)} place="chat" />);
  screen.getByText(text);
  expect(buttons()).toEqual([]);
});

const chat = { place: "chat 1", connect: false };
const connectionTo = (mode: string) => async () =>
  ({ profile: { mode } }) as GatewayConnectionStatus;

test.each([
  [
    "here",
    "local",
    "needs_reauth",
    undefined,
    ["Connect another account", "Sign in again", "Remove"],
  ],
  ["in a chat", "local", "needs_reauth", chat, ["Sign in again"]],
  ["on a remote HQ", "relay", "needs_reauth", undefined, ["Remove"]],
  ["in a chat of a remote HQ", "relay", "needs_reauth", chat, []],
  ["in a state that is not known", "local", "frozen", undefined, ["Connect another account"]],
])("what is offered for an account %s", async (_, mode, status, chat, offered) => {
  installFakeBridge({ gatewayConnectionGet: connectionTo(mode) });
  const service = { id: "s", title: "Mail", capabilityId: "email", redirects: ["loopback"] };
  const account = {
    id: "x",
    serviceId: "s",
    label: "Work",
    status,
    allowed: ["remove", "reconnect"],
  };
  render(<ServiceCard service={service} accounts={[account]} chat={chat} />);
  await after(0);
  expect(buttons()).toEqual(offered);
  expect(screen.queryAllByText(REMOTE_LINE)).toHaveLength(chat && mode === "relay" ? 1 : 0);
});

test("whoever has left hears that no sign-in will open in the browser", async () => {
  const answer = Promise.withResolvers<never>();
  installFakeBridge({
    connectedAccountsCommand: () => answer.promise,
    gatewayConnectionGet: connectionTo("local"),
  });
  const service = { id: "s", title: "Mail", capabilityId: "email", redirects: ["loopback"] };
  render(<ServiceCard service={service} accounts={[]} />);
  await after(0);
  for (const name of ["Connect account", "Work", "Continue in browser"]) {
    fireEvent.click(screen.getByRole("button", { name }));
  }
  cleanup();
  answer.reject(new Error("HQ not running"));
  await after(0);
  expect(useUndoToastStore.getState().toast?.message).toBe(
    "The sign-in to Mail did not start: HQ not running",
  );
});

test("the keyboard stays where older sends are shown, and can fold them again", async () => {
  installFakeBridge({ gatewayConnectionGet: connectionTo("local") });
  const service = { id: "s", title: "Mail", capabilityId: "email", redirects: ["loopback"] };
  const account = { id: "x", serviceId: "s", label: "Work", status: "connected", allowed: [] };
  const actions = Array.from({ length: 5 }, (_, at) =>
    held({ id: `${at}`, accountId: "x", status: "sent", createdAt: `2026-01-0${at + 1}` }),
  );
  const snapshot = { accounts: [account], capabilities: [], actions } as never;
  useConnectedAccountsStore.setState({ snapshot });
  render(<ServiceCard service={service} accounts={[account]} />);
  await after(0);
  const press = async (name: string) => {
    const button = screen.getByRole("button", { name });
    button.focus();
    fireEvent.click(button);
    await after(0);
    expect(document.activeElement).toBe(button);
    return screen.getAllByRole("article").length;
  };
  expect(await press("Show older")).toBe(5);
  expect(await press("Show fewer")).toBe(3);
});
