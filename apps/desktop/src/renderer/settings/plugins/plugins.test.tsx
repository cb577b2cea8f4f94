// @vitest-environment happy-dom
import { act, cleanup, fireEvent, render, screen, within } from "@testing-library/react";
import { afterEach, expect, onTestFinished, test, vi } from "vitest";
import type { PluginRecord } from "../../../shared/integrations.ts";
import { mindWhatGoes } from "../../hands/what-goes.ts";
import { usePluginsStore } from "../../hq-state/plugins-store.ts";
import { resetHqStores } from "../../lib/hq-store.ts";
import { useUndoToastStore } from "../../lib/undo-toast-store.ts";
import { answerLost, fakeBridge, installFakeBridge } from "../../testing/fake-bridge.ts";
import { PluginsScreen } from "./plugins-screen.tsx";

afterEach(cleanup);

const plugin: PluginRecord = {
  name: "notes",
  status: "loaded",
  enabled: true,
  trusted: true,
  activated: ["hooks"],
  noop: [],
};

test.each([
  ["Install", 'The new plugin: Warning: scan verdict is "dangerous". It reads keys.'],
  ["Revoke trust", "notes could not be changed: HQ not running"],
])("whoever leaves the page after %s still hears what went wrong", async (name, told) => {
  // Spreading the fake's own plugin calls leaves the calls that aren't named here at their
  // defaults.
  installFakeBridge({
    plugins: {
      ...fakeBridge().api.plugins,
      // The list carries no scan verdict, so the warning expected in the first row can only come
      // from the answer to install.
      list: async () => [plugin],
      install: async () => ({
        ...plugin,
        scanVerdict: "dangerous",
        scanReasons: ["It reads keys."],
      }),
      // The second row lives on this rejection: its message follows "notes could not be changed: "
      // in the toast.
      setState: () => Promise.reject(new Error("HQ not running")),
    },
  });
  const page = render(<PluginsScreen />);
  fireEvent.change(screen.getByLabelText("Source"), { target: { value: "git:a/notes" } });
  fireEvent.click(await screen.findByRole("button", { name }));
  // The click returns before its promises settle, so by the time the outcome is known there is no
  // page left to show it. Only the toast store, which lives outside the components, can still
  // carry it.
  page.unmount();
  await expect.poll(() => useUndoToastStore.getState().toast?.message).toBe(told);
});

test("what the scan of a plugin has found is said where the user is asked to trust it", async () => {
  const installed = { ...plugin, trusted: false, activated: [], noop: ["hooks"] };
  installFakeBridge({
    plugins: {
      ...fakeBridge().api.plugins,
      // What the list returns lacks the verdict, so rendering and reading the list again must not
      // drop what install had answered.
      list: async () => [installed],
      install: async (): Promise<PluginRecord> => ({
        ...installed,
        scanVerdict: "dangerous",
        scanReasons: ["It reads keys."],
      }),
    },
  });
  // The install runs through the store before there is a page, so the dialog can only get the
  // verdict from what the store kept.
  await usePluginsStore.getState().install({ source: "git:a/notes" });
  render(<PluginsScreen />);
  fireEvent.click(await screen.findByRole("button", { name: "Trust" }));
  const dialog = within(screen.getByRole("dialog"));
  // getByText throws when nothing matches, so the lookup itself is the assertion.
  dialog.getByText('Warning: scan verdict is "dangerous". It reads keys.');
});

test("a plugin that was replaced since it was shown isn't trusted", async () => {
  const shown = { ...plugin, trusted: false, activated: [], noop: ["hooks"] };
  const setState = vi.fn(async () => plugin);
  // The first read gives the plugin as shown, with only hooks waiting for trust. Later reads add
  // mcp, so a confirmation given on the first list no longer fits what is installed.
  const list = vi.fn(async () => [{ ...shown, noop: ["hooks", "mcp"] }]);
  installFakeBridge({
    plugins: { ...fakeBridge().api.plugins, list: list.mockResolvedValueOnce([shown]), setState },
  });
  render(<PluginsScreen />);
  fireEvent.click(await screen.findByRole("button", { name: "Trust" }));
  fireEvent.click(screen.getByRole("button", { name: "Trust Plugin" }));
  await screen.findByText(
    "The plugin has changed since you opened this page. Check it, then try again.",
  );
  expect(setState).not.toHaveBeenCalled();
  // By now the page has the plugin with mcp, and further reads return the same, so the second
  // confirmation goes through with exactly one write.
  fireEvent.click(screen.getByRole("button", { name: "Trust Plugin" }));
  await expect.poll(() => setState.mock.calls).toEqual([["notes", { trusted: true }]]);
});

test("whoever comes back during an install can't ask for it until its end is known", async () => {
  vi.useFakeTimers();
  // Registered at once, so real timers come back even when an expectation below fails. The void
  // keeps the callback from returning anything.
  onTestFinished(() => void vi.useRealTimers());
  // The two flags steer list below: isAway makes each read throw, and isInstalled adds mail beside
  // notes.
  let [isAway, isInstalled] = [false, false];
  const answer = Promise.withResolvers<PluginRecord>();
  installFakeBridge({
    plugins: {
      ...fakeBridge().api.plugins,
      async list() {
        if (isAway) throw new Error("HQ is not reachable.");
        return isInstalled ? [plugin, { ...plugin, name: "mail" }] : [plugin];
      },
      install: () => answer.promise,
    },
  });
  const page = render(<PluginsScreen />);
  // Advancing by zero milliseconds lets the first read's promises settle while the HQ can still be
  // reached, so notes is known to have been there before the install.
  await act(() => vi.advanceTimersByTimeAsync(0));
  isAway = true;
  fireEvent.change(screen.getByLabelText("Source"), { target: { value: "git:a/mail" } });
  fireEvent.click(screen.getByRole("button", { name: "Install" }));
  page.unmount();
  render(<PluginsScreen />);
  // A lost answer leaves open whether the install was done. Only a later list can tell, and reads
  // still fail at this point.
  answer.reject(answerLost());
  await act(() => vi.advanceTimersByTimeAsync(10_000));
  // Ten seconds of failed reads have decided nothing, so the newly opened page must still show the
  // install as running and refuse another.
  expect(screen.getByRole("button", { name: "Installing..." })).toHaveProperty("disabled", true);
  // From here a read succeeds and holds mail, which the earlier list lacked. That difference
  // proves the install.
  [isAway, isInstalled] = [false, true];
  await act(() => vi.advanceTimersByTimeAsync(20_000));
  expect(screen.getByRole("button", { name: "Install" })).toBeTruthy();
  expect(screen.getByLabelText("Source")).toHaveProperty("value", "");
  // What the scan found was in the lost answer.
  expect(useUndoToastStore.getState().toast?.message).toContain('scan verdict is "unknown"');
});

test("an install whose answer was lost isn't proven by a plugin of a list that was never read", async () => {
  // The stores outlive cleanup, so a list read by an earlier test would otherwise serve as the
  // state before this install.
  resetHqStores();
  installFakeBridge({
    plugins: {
      ...fakeBridge().api.plugins,
      // With no earlier list to compare with, notes may have been there all along, so finding it
      // says nothing about git:a/mail.
      list: async () => [plugin],
      install: () => Promise.reject(answerLost()),
    },
  });
  const { install } = usePluginsStore.getState();
  await expect(install({ source: "git:a/mail" })).rejects.toThrow("HQ did not answer.");
});

test("an update whose answer was lost is known by the plugin's new version", async () => {
  // The first read gives version 1.0.0 and the later ones 2.0.0 under the same name. The name
  // alone would prove nothing here, as notes was already installed.
  const list = vi.fn(async () => [{ ...plugin, version: "2.0.0", trusted: false }]);
  installFakeBridge({
    plugins: {
      ...fakeBridge().api.plugins,
      list: list.mockResolvedValueOnce([{ ...plugin, version: "1.0.0" }]),
      install: () => Promise.reject(answerLost()),
    },
  });
  const { loadPlugins, install } = usePluginsStore.getState();
  // This has to come first: it uses up the 1.0.0 answer and gives the store something to compare
  // the later version with.
  await loadPlugins();
  expect(await install({ source: "git:a/notes" })).toMatchObject({ scanVerdict: "unknown" });
});

test("whoever doesn't want to wait for the HQ can leave its question, and hears of a failure", async () => {
  const answer = Promise.withResolvers<PluginRecord>();
  const setState = vi.fn(() => answer.promise);
  installFakeBridge({
    plugins: {
      ...fakeBridge().api.plugins,
      list: async () => [{ ...plugin, trusted: false }],
      setState,
    },
  });
  render(<PluginsScreen />);
  // The first button opens the question and the second one, inside the dialog, confirms it.
  for (const name of ["Trust", "Trust Plugin"]) {
    fireEvent.click(await screen.findByRole("button", { name }));
  }
  // Escape may come only after the write has gone out; otherwise there would be no pending answer
  // whose failure could be reported.
  await expect.poll(() => setState.mock.calls).toHaveLength(1);
  fireEvent.keyDown(screen.getByRole("dialog"), { key: "Escape" });
  expect(screen.queryByRole("dialog")).toBeNull();
  answer.reject(new Error("HQ not running"));
  await expect
    .poll(() => useUndoToastStore.getState().toast?.message)
    .toBe("notes could not be trusted: HQ not running");
});

test("a plugin's trust isn't asked for over another question", async () => {
  const off = { ...plugin, name: "mail", enabled: false, trusted: false };
  const answer = Promise.withResolvers<PluginRecord>();
  // Reads after the first show mail as enabled but still not trusted, the state in which its trust
  // might be asked for.
  const list = vi.fn(async () => [plugin, { ...off, enabled: true }]);
  installFakeBridge({
    plugins: {
      ...fakeBridge().api.plugins,
      list: list.mockResolvedValueOnce([plugin, off]),
      setState: () => answer.promise,
    },
  });
  render(<PluginsScreen />);
  fireEvent.click(await screen.findByRole("button", { name: "Enable" }));
  // The first Remove belongs to notes, so a question about one plugin is open when the answer
  // about the other arrives.
  fireEvent.click(screen.getAllByRole("button", { name: "Remove" })[0] as Element);
  await act(async () => answer.resolve({ ...off, enabled: true }));
  await screen.findByText(/^Not trusted/);
  expect(screen.getAllByRole("dialog").map((dialog) => dialog.textContent)).toEqual([
    expect.stringMatching(/^Remove plugin\?notes/),
  ]);
});

test("what another device does to a plugin shows by itself, but not under an open question", async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const untrusted = { ...plugin, trusted: false };
  const list = vi.fn(async () => [untrusted]);
  installFakeBridge({ plugins: { ...fakeBridge().api.plugins, list } });
  render(<PluginsScreen />);
  // Nothing in the test asks for a new read, so whatever changes during these ten seconds comes
  // from the page's own repeated reading.
  const wait = () => act(() => vi.advanceTimersByTimeAsync(10_000));
  await wait();
  fireEvent.click(screen.getByRole("button", { name: "Trust" }));
  list.mockResolvedValue([{ ...untrusted, activated: ["hooks", "mcp"] }]);
  await wait();
  const question = screen.getByRole("dialog");
  // The list has held mcp for ten seconds, yet the question must keep the text that the user is
  // deciding on.
  expect(question.textContent).not.toContain("mcp");
  fireEvent.keyDown(question, { key: "Escape" });
  await wait();
  screen.getByText("mcp");
});

test("the keyboard's place outlives a plugin that was removed with the mouse", async () => {
  mindWhatGoes(document);
  resetHqStores();
  // A Set keeps insertion order, so mail is listed first and has the first Remove button. Once
  // remove has deleted it, each later list leaves it out.
  const names = new Set(["mail", "notes"]);
  installFakeBridge({
    plugins: {
      ...fakeBridge().api.plugins,
      list: async () => Array.from(names, (name) => ({ ...plugin, name })),
      remove: async (name) => void names.delete(name),
    },
  });
  render(<PluginsScreen />);
  // fireEvent.click sends the click event alone. A real mouse press also sends pointerdown and
  // moves the focus, so both are done by hand here.
  const press = (button: HTMLElement) => {
    fireEvent.pointerDown(button);
    button.focus();
    fireEvent.click(button);
  };
  press((await screen.findAllByRole("button", { name: "Remove" }))[0] as HTMLElement);
  press(within(screen.getByRole("dialog")).getByRole("button", { name: "Remove" }));
  await expect.poll(() => screen.queryByText("mail")).toBeNull();
  const left = screen.getByRole("region", { name: "notes" });
  // The focused button vanished with mail. The focus must land on the plugin that is left instead
  // of falling back to the document's body.
  await expect.poll(() => document.activeElement).toBe(left);
});
