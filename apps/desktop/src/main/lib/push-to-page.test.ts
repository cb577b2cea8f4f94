/*
 * Checks, with a stub for the window, that messages to a crashed page are dropped and that later
 * ones get through.
 */
import type { BrowserWindow } from "electron";
import { expect, test, vi } from "vitest";
import { bridge } from "../../shared/bridge-contract.ts";
import { createPushToPage } from "./push-to-page.ts";

test("a page whose process is lost is told nothing until it is back", () => {
  const webContents = { send: vi.fn(), isCrashed: vi.fn(() => true) };
  const push = createPushToPage(() => ({ webContents }) as unknown as BrowserWindow);
  push(bridge.onChatReconnectNow);
  expect(webContents.send).not.toHaveBeenCalled();
  webContents.isCrashed.mockReturnValue(false);
  push(bridge.onChatReconnectNow);
  // Exactly one call: the message pushed during the crash isn't sent afterwards.
  expect(webContents.send).toHaveBeenCalledExactlyOnceWith(bridge.onChatReconnectNow.channel);
});
