import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { HqTray } from "./hq-tray.ts";
import { buildTrayMenuTemplate, type TrayActions, type TrayState } from "./tray-menu.ts";
import { createTrayService } from "./tray-service.ts";

beforeEach(() => void vi.useFakeTimers({ now: 0 }));
afterEach(() => void vi.useRealTimers());

function trayWith(given: { blocked?: boolean; elsewhere?: boolean } = {}) {
  const icon: HqTray = { refresh: vi.fn(), pulse: vi.fn(async () => undefined), destroy: vi.fn() };
  let read = (): TrayState => {
    throw new Error("The tray wasn't made");
  };
  let openMenu = () => {};
  const counts = { agents: vi.fn(async () => 1), phones: vi.fn(async () => 2) };
  const notify = vi.fn();
  const tray = createTrayService({
    createTray: (state, onMenuOpen) => {
      read = state;
      openMenu = onMenuOpen;
      return icon;
    },
    hqName: async () => "R&D",
    isHqElsewhere: async () => given.elsewhere ?? false,
    countAgents: counts.agents,
    countPhones: counts.phones,
    startBlocked: () => given.blocked ?? false,
    isShuttingDown: () => false,
    notify,
  });
  tray.start();
  const menu = () =>
    buildTrayMenuTemplate(read(), {} as TrayActions).flatMap(({ label }) => label ?? []);
  const settle = () => vi.advanceTimersByTimeAsync(0);
  return { tray, icon, counts, notify, menu, openMenu: () => openMenu(), settle };
}

test("the menu names the HQ, its state and who is there", async () => {
  const { tray, menu, settle } = trayWith();
  expect(menu()[1]).toBe("Starting · Open orvanta Desktop to see progress");
  tray.setPollerStatus("healthy");
  await settle();
  tray.offerUpdate(() => {});
  expect(menu()).toEqual([
    "orvanta HQ · R&&D",
    "Running · 1 agent · 2 phones",
    "Open orvanta Desktop",
    "Copy HQ name",
    "Restart to update",
    "Quit orvanta…",
  ]);
  tray.setPollerStatus("unhealthy");
  expect(menu()[1]).toBe("Not running · Open orvanta Desktop to restart it");

  const remote = trayWith({ elsewhere: true, blocked: true });
  remote.tray.setPollerStatus("healthy");
  await settle();
  expect(remote.menu()[1]).toBe("Running · 1 agent");
  remote.tray.setPollerStatus("unhealthy");
  await settle();
  expect(remote.menu()[1]).toBe("Not reachable · It runs on another computer");

  const blocked = trayWith({ blocked: true });
  blocked.tray.setPollerStatus("healthy");
  expect(blocked.menu()[1]).toBe("Not running · Open orvanta Desktop to restart it");
});

test("the control plane is asked for the phones once a minute, and when the HQ comes back", async () => {
  const { tray, counts, openMenu, settle } = trayWith();
  openMenu();
  expect(counts.agents).not.toHaveBeenCalled();
  tray.setPollerStatus("healthy");
  await settle();
  openMenu();
  await vi.advanceTimersByTimeAsync(59_000);
  openMenu();
  await settle();
  expect(counts.agents).toHaveBeenCalledTimes(3);
  expect(counts.phones).toHaveBeenCalledTimes(1);
  tray.setPollerStatus("healthy");
  await settle();
  expect(counts.phones).toHaveBeenCalledTimes(2);

  // The computer's clock is put back.
  vi.setSystemTime(Date.now() - 3_600_000);
  await vi.advanceTimersByTimeAsync(60_000);
  openMenu();
  await settle();
  expect(counts.phones).toHaveBeenCalledTimes(3);
});

test("the first hide while the HQ runs is announced, each hide shows where the icon is", async () => {
  const { tray, icon, notify, settle } = trayWith();
  tray.onWindowHidden();
  tray.setPollerStatus("healthy");
  await settle();
  expect(notify).not.toHaveBeenCalled();
  tray.onWindowHidden();
  tray.onWindowHidden();
  await settle();
  expect(notify.mock.calls).toEqual([["orvanta HQ is running", "R&D"]]);
  expect(icon.pulse).toHaveBeenCalledTimes(3);
});
