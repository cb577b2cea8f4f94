import { mkdtempSync, renameSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { watchFolder } from "./folder-watch.ts";

test("an HQ outlives a folder that is moved away for a while, and not one that is gone", () => {
  vi.spyOn(console, "error").mockReturnValue();
  vi.useFakeTimers();
  const folder = mkdtempSync(join(tmpdir(), "hq-folder-"));
  const hq = { look: vi.fn(), onGone: vi.fn() };
  hq.look.mockImplementationOnce(() => {
    throw new Error("EBUSY: resource busy or locked");
  });
  const end = watchFolder(folder, hq);
  onTestFinished(() => {
    end();
    vi.useRealTimers();
  });
  renameSync(folder, `${folder}-away`);
  vi.advanceTimersByTime(120_000);
  renameSync(`${folder}-away`, folder);
  vi.advanceTimersByTime(120_000);
  expect(hq.look.mock.calls.length).toBeGreaterThan(1);
  expect(hq.onGone).not.toHaveBeenCalled();
  rmSync(folder, { recursive: true });
  vi.advanceTimersByTime(300_000);
  expect(hq.onGone).toHaveBeenCalled();
});
