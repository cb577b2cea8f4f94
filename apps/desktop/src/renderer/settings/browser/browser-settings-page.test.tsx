// @vitest-environment happy-dom
import { act, cleanup, render, screen } from "@testing-library/react";
import { afterEach, expect, onTestFinished, test, vi } from "vitest";
import type { BrowserStatus } from "../../../shared/hq.ts";
import { resetHqStores } from "../../lib/hq-store.ts";
import { installFakeBridge } from "../../testing/fake-bridge.ts";
import { BrowserSettingsPage } from "./browser-settings-page.tsx";

afterEach(cleanup);

const NOTHING_FOUND: BrowserStatus = {
  source: null,
  path: null,
  managedBuildId: null,
  unverifiedSource: null,
  unverifiedPath: null,
  unverifiedDetail: null,
  install: { state: "idle", done: 0, total: 0 },
  sizes: { downloadMb: 170, diskMb: 300 },
  liveSessions: 0,
};
const failed = { state: "failed", done: 0, total: 0, error: "Offline." } as const;

test.each<[Partial<BrowserStatus>, string | RegExp, string[]]>([
  [{ source: "edge", managedBuildId: "B" }, /not being updated while Microsoft Edge is/, []],
  [{ source: "one of a newer HQ" as "edge" }, /^Your agents use one of a newer HQ\./, []],
  [
    { unverifiedSource: "chrome", unverifiedPath: "/chrome" },
    "Google Chrome (did not start)",
    ["Download a browser anyway (about 170 MB)"],
  ],
  [{ install: failed }, "Offline.", ["Try again"]],
  [{ install: { ...failed, error: null } }, "The browser could not be installed.", ["Try again"]],
  [
    { source: "managed", managedBuildId: "B", install: failed },
    /The last update check failed: Offline\./,
    ["Check for an update now"],
  ],
  [{ install: { state: "done", done: 1, total: 1 } }, "None found", []],
])("%j says %s and offers %j", async (fields, text, offers) => {
  resetHqStores();
  installFakeBridge({ browserStatus: async () => ({ ...NOTHING_FOUND, ...fields }) });
  render(<BrowserSettingsPage />);
  await screen.findByText(text);
  const buttons = screen.getAllByRole("button").map(({ textContent }) => textContent);
  expect(buttons).toEqual(["Check again", ...offers]);
});

test("a first read that failed and the count of open browsers mend themselves in sight", async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  resetHqStores();
  const browserStatus = vi.fn(async () => NOTHING_FOUND);
  browserStatus.mockRejectedValueOnce(new Error("HQ is not reachable."));
  installFakeBridge({ browserStatus });
  render(<BrowserSettingsPage />);
  const wait = () => act(() => vi.advanceTimersByTimeAsync(10_000));
  await wait();
  screen.getByText("Agent browsers open right now: 0");
  browserStatus.mockResolvedValueOnce({ ...NOTHING_FOUND, liveSessions: 2 });
  browserStatus.mockRejectedValue(new Error("HQ is not reachable."));
  for (let reads = 0; reads < 2; reads += 1) {
    await wait();
    screen.getByText("Agent browsers open right now: 2");
    expect(screen.queryByRole("alert")).toBeNull();
  }
});
