import { expect, test, vi } from "vitest";
import { writeDesktopEntry } from "./desktop-entry.ts";

test("a start goes on where the desktop's folder can't be written to", async () => {
  const log = vi.spyOn(console, "log").mockImplementation(() => {});
  const env = { XDG_DATA_HOME: import.meta.filename, CHROMIUM_SHELL_CONTROL: "" };
  await writeDesktopEntry({ args: ["."], env });
  expect(log).toHaveBeenCalledExactlyOnceWith(expect.stringContaining("lead back here"));
});
