// @vitest-environment happy-dom
import { act, cleanup, fireEvent, render, screen } from "@testing-library/react";
import { afterEach, expect, it, onTestFinished, vi } from "vitest";
import type { BrowserInstall, BrowserStatus } from "../../../shared/hq.ts";
import { useBrowserStore } from "../../hq-state/browser-store.ts";
import { installFakeBridge } from "../../testing/fake-bridge.ts";
import { BrowserInstallCard } from "./browser-install-card.tsx";

afterEach(cleanup);

it("a download that has begun stays in sight when the found browser is checked again", async () => {
  let state = "idle";
  installFakeBridge({
    browserStatus: async () =>
      ({
        source: null,
        unverifiedSource: "chrome",
        unverifiedPath: "/chrome",
        install: { state, done: 1, total: 2 },
        sizes: {},
      }) as BrowserStatus,
    browserInstall: async () => {
      state = "downloading";
      return { state: "idle" } as BrowserInstall;
    },
  });
  await useBrowserStore.getState().loadStatus();
  render(<BrowserInstallCard onDismiss={() => {}} />);
  const press = (name: RegExp) =>
    act(async () => fireEvent.click(screen.getByRole("button", { name })));
  await press(/^Download a browser anyway/);
  await press(/^Check again/);
  expect(screen.getByRole("status").textContent).toBe("Downloading… 50%");
});

it.each(["done", "failed"])("an install that has %s before isn't the new one", async (before) => {
  let install = { state: before, done: 0, total: 0 } as BrowserInstall;
  const answer = Promise.withResolvers<void>();
  installFakeBridge({
    browserStatus: async () => ({ source: null, install, sizes: {} }) as BrowserStatus,
    async browserInstall() {
      await answer.promise;
      install = { ...install, state: "downloading" };
      return install;
    },
  });
  await useBrowserStore.getState().loadStatus();
  render(<BrowserInstallCard onDismiss={() => {}} />);
  const download = screen.getByRole("button", { name: /^Download browser/ });
  await act(async () => fireEvent.click(download));
  expect(download.isConnected).toBe(true);
  await act(async () => answer.resolve());
  expect(screen.getByRole("status").textContent).toBe("Downloading…");
});

it("a download goes on in sight once an HQ that was away for long is back", async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  let install = { state: "downloading", done: 1, total: 4 } as BrowserInstall;
  let isAway = false;
  const { emit } = installFakeBridge({
    async browserStatus() {
      if (isAway) throw new Error("HQ is not reachable.");
      return { source: null, install, sizes: {} } as BrowserStatus;
    },
    browserInstall: async () => install,
  });
  await useBrowserStore.getState().loadStatus();
  render(<BrowserInstallCard onDismiss={() => {}} />);
  const wait = () => act(() => vi.advanceTimersByTimeAsync(10_000));
  await act(async () => fireEvent.click(screen.getByRole("button", { name: /^Download browser/ })));
  isAway = true;
  await wait();
  isAway = false;
  await act(async () => emit("gatewayOnStatus", "healthy"));
  install = { ...install, done: 3 };
  await wait();
  expect(screen.getByRole("status").textContent).toBe("Downloading… 75%");
});

it("says that a check failed, which else would pass for one that found the same", async () => {
  let isAway = false;
  installFakeBridge({
    async browserStatus() {
      if (isAway) throw new Error("HQ did not answer.");
      const found = { source: null, unverifiedSource: "chrome", unverifiedPath: "/chrome" };
      return { ...found, install: { state: "idle" }, sizes: {} } as BrowserStatus;
    },
  });
  await useBrowserStore.getState().loadStatus();
  render(<BrowserInstallCard onDismiss={() => {}} />);
  isAway = true;
  await act(async () => fireEvent.click(screen.getByRole("button", { name: "Check again" })));
  expect(screen.getByRole("alert").textContent).toBe("HQ did not answer.");
  fireEvent.click(screen.getByRole("button", { name: /^Download/ }));
  expect(screen.queryByRole("alert")).toBeNull();
  await act(async () => {});
});
