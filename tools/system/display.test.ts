import { expect, onTestFinished, test, vi } from "vitest";
import { connectToDisplay } from "../../packages/chromium-shell/src/x11/connection.ts";
import { startVirtualDisplay } from "./display.ts";

test("the virtual screen opens to nobody without its key", async () => {
  const { env, stop } = await startVirtualDisplay();
  onTestFinished(stop);
  vi.stubEnv("XAUTHORITY", "/no/such/file");
  await expect(connectToDisplay(env.DISPLAY)).rejects.toThrow("refuses the connection");
  vi.stubEnv("XAUTHORITY", env.XAUTHORITY);
  expect((await connectToDisplay(env.DISPLAY)).screen).toEqual({ width: 1440, height: 900 });
});
