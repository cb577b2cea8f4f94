// @vitest-environment happy-dom
import {
  createMemoryHistory,
  createRootRoute,
  createRouter,
  RouterProvider,
} from "@tanstack/react-router";
import { act, cleanup, fireEvent, render, renderHook, screen } from "@testing-library/react";
import { afterEach, beforeEach, describe, expect, onTestFinished, test, vi } from "vitest";
import type { BridgeApi } from "../../../shared/bridge-api.ts";
import type { ConnectorRecord } from "../../../shared/integrations.ts";
import { useConnectorsStore } from "../../hq-state/connectors-store.ts";
import { resetHqStores } from "../../lib/hq-store.ts";
import { useUndoToastStore } from "../../lib/undo-toast-store.ts";
import { installFakeBridge } from "../../testing/fake-bridge.ts";
import { TooltipProvider } from "../../ui/tooltip.tsx";
import {
  type ConnectorDraft,
  connectorConfig,
  draftFault,
  EMPTY_DRAFT,
} from "./connector-draft.ts";
import { ConnectorForm } from "./connector-form.tsx";
import { ConnectorsPage } from "./connectors-page.tsx";
import { useConnectorFlows } from "./use-connector-flows.ts";

describe("the form", () => {
  const draft = { ...EMPTY_DRAFT, name: " mail ", url: "https://a.test", command: "run" };
  const http = { type: "streamable-http", url: "https://a.test" };
  const variables = [" A ", "", "A"].map((key, at) => ({ id: `${at}`, key, value: `${at}` }));

  test.each<[Partial<ConnectorDraft>, object]>([
    [{ clientId: " " }, { transport: http }],
    [{ clientId: " id " }, { transport: http, auth: { type: "oauth", clientId: "id" } }],
    [{ variables }, { transport: http, env: { A: "2" } }],
    [
      { type: "stdio", args: " -y  server ", clientId: "hidden" },
      { transport: { type: "stdio", command: "run", args: ["-y", "server"] } },
    ],
    [{ type: "stdio", args: " " }, { transport: { type: "stdio", command: "run" } }],
  ])("sends %j", (typed, sent) => {
    expect(connectorConfig({ ...draft, ...typed })).toStrictEqual({ name: "mail", ...sent });
  });

  test.each<[Partial<ConnectorDraft>, string | null]>([
    [{ name: " .. " }, `".." can't be used as a name here.`],
    [
      { url: "https://a\u202e.test" },
      "Remove the hidden characters: https://a[hidden character].test",
    ],
    [{ issuer: "http://a.test" }, "Authorization server must be an https address."],
    [{ issuer: "no address", type: "stdio" }, null],
  ])("judges %j", (typed, fault) => expect(draftFault({ ...draft, ...typed })).toBe(fault));

  test("comes back as it was left, until it is sent or cancelled", async () => {
    const texts = () =>
      ["Name", "Client secret"].map((at) => screen.getByLabelText<HTMLInputElement>(at).value);
    const type = (label: string, value: string) =>
      fireEvent.change(screen.getByLabelText(label), { target: { value } });
    const adding = Promise.withResolvers<void>();
    const reopen = () => {
      cleanup();
      render(<ConnectorForm onAdd={() => adding.promise} onCancel={vi.fn()} />);
    };
    const button = (name: string) => screen.getByRole<HTMLButtonElement>("button", { name });
    for (const end of ["Connect", "Cancel"]) {
      reopen();
      expect(texts()).toEqual(["", ""]);
      type("Name", "mail");
      type("URL", "https://a.test");
      type("Client secret", "hidden");
      reopen();
      expect(texts()).toEqual(["mail", "hidden"]);
      await act(async () => fireEvent.click(button(end)));
      if (end === "Cancel") continue;
      reopen();
      expect([texts(), button(end).disabled]).toEqual([["mail", "hidden"], true]);
      await act(async () => adding.resolve());
    }
    reopen();
    expect(texts()).toEqual(["", ""]);
  });
});

describe("an authorization", () => {
  const waiting = { name: "mail", status: "awaiting_authorization", authUrl: "https://a.test" };
  const record = (fields: object = {}) => ({ ...waiting, ...fields }) as ConnectorRecord;
  const after = (ms: number) => act(() => vi.advanceTimersByTimeAsync(ms));

  function open(answers: Partial<BridgeApi>) {
    const { emit } = installFakeBridge({ mcpListConnectors: async () => [], ...answers });
    const { result } = renderHook(useConnectorFlows);
    return Object.assign(() => result.current, { emit });
  }

  beforeEach(() => void vi.useFakeTimers());
  afterEach(() => {
    cleanup();
    vi.useRealTimers();
  });

  test("gives up after five minutes, and can be checked again", async () => {
    let status = waiting.status;
    const flows = open({ mcpGetConnector: async () => record({ status }) });
    act(() => flows().resume(record()));
    await after(299_000);
    expect(flows().attempt?.polling).toBe(true);
    await after(1000);
    expect(flows().attempt?.error).toMatch(/^Authorization check timed out/);

    status = "connected";
    await after(10_000);
    expect(flows().dialog).toBe("existing");
    act(() => flows().checkAgain());
    await after(2000);
    expect(flows()).toMatchObject({ dialog: null, attempt: null });
  });

  test("goes on by itself when the HQ is back, which was away for a check", async () => {
    const getConnector = vi.fn(async () => record({ status: "connected" }));
    getConnector.mockRejectedValueOnce(new Error("HQ is not reachable."));
    const flows = open({ mcpGetConnector: getConnector });
    act(() => flows().resume(record()));
    await after(2000);
    expect(flows().attempt?.error).toMatch(/^Could not check authorization/);
    act(() => flows.emit("gatewayOnStatus", "healthy"));
    await after(2000);
    expect(flows()).toMatchObject({ dialog: null, attempt: null });
  });

  test("shows the new link of an HQ that has begun anew, where the old one leads nowhere", async () => {
    const authUrl = "https://b.test";
    const flows = open({ mcpGetConnector: async () => record({ authUrl }) });
    act(() => flows().resume(record()));
    await after(2000);
    expect(flows().attempt).toMatchObject({ authUrl, polling: true });
  });

  test("keeps its link when the sign-in or its cancelling fails", async () => {
    const flows = open({
      mcpGetConnector: async () => record({ status: "needs_reauth", error: "Denied." }),
    });
    act(() => flows().resume(record()));
    await after(2000);
    expect(flows().attempt).toMatchObject({ polling: false, error: "Denied." });
    await act(() => flows().cancel("mail"));
    expect(flows().actionError).toMatch(/^Could not cancel authorization/);
    expect(flows()).toMatchObject({ dialog: "existing", attempt: { authUrl: waiting.authUrl } });
  });

  test("doesn't open a dialog again that was closed while the connector was added", async () => {
    const added = Promise.withResolvers<ConnectorRecord>();
    const flows = open({ mcpAddConnector: () => added.promise });
    act(() => void flows().add(connectorConfig(EMPTY_DRAFT), vi.fn()));
    act(() => flows().close());
    added.resolve(record());
    await after(0);
    expect(flows()).toMatchObject({ dialog: null, attempt: null });
  });

  test("that can't be cancelled is told also to whoever has left the page", async () => {
    const flows = open({});
    const cancelling = flows().cancel("mail");
    cleanup();
    await cancelling;
    expect(useUndoToastStore.getState().toast?.message).toMatch(/^Could not cancel authorization/);
  });

  test.each([
    [{ authUrl: undefined }, expect.stringMatching(/^Authorization link is unavailable/)],
    [{ status: "error" }, expect.stringMatching(/^The connector did not connect/)],
    [{ status: "reconnecting" }, null],
  ])("doesn't begin after a reconnect that answers %j", async (fields, actionError) => {
    const flows = open({ mcpReconnectConnector: async () => record(fields) });
    await act(() => flows().connect("mail", "reconnectConnector"));
    expect(flows()).toMatchObject({ dialog: null, busyAction: null, actionError });
  });

  test("is no longer called off once it has connected by itself", async () => {
    onTestFinished(resetHqStores);
    const flows = open({ mcpReconnectConnector: async () => record({ status: "error" }) });
    const tell = (status: ConnectorRecord["status"]) =>
      act(() => useConnectorsStore.setState({ connectors: [record({ status })] }));
    await tell("error");
    await act(() => flows().connect("mail", "reconnectConnector"));
    expect(flows().actionError).toMatch(/^The connector did not connect/);
    await tell("connected");
    expect(flows().actionError).toBeNull();
  });
});

test("the page's alert tells the newest failure, whatever the last one was about", async () => {
  const transport = { type: "sse", url: "https://a.test" };
  const mail = {
    name: "mail",
    status: "error",
    transport,
    tools: [],
  } as unknown as ConnectorRecord;
  installFakeBridge({
    mcpListConnectors: async () => [mail],
    mcpReconnectConnector: async () => mail,
    mcpGetAllowlist: async () => ["a"],
    mcpSetAllowlist: () => Promise.reject(new Error("The disk is full.")),
  });
  vi.useFakeTimers({ toFake: ["setInterval"] });
  onTestFinished(() => void vi.useRealTimers());
  const routeTree = createRootRoute({ component: ConnectorsPage });
  const router = createRouter({ routeTree, history: createMemoryHistory() });
  render(<RouterProvider router={router as never} />, { wrapper: TooltipProvider });
  for (const [name, told] of [
    ["Reconnect", /^The connector did not connect/],
    ["Remove", /^Could not remove the connector/],
    ["URL Allowlist", /^Could not remove the connector/],
    ["Remove a", /^The disk is full/],
  ] as const) {
    fireEvent.click(await screen.findByRole("button", { name }));
    await screen.findByText(told);
  }
  // The list is read again by itself, and has nothing to say about that.
  await act(() => vi.advanceTimersByTimeAsync(10_000));
  screen.getByText(/^The disk is full/);
});
