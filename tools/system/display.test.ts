import { readFileSync, writeFileSync } from "node:fs";
import { expect, onTestFinished, test, vi } from "vitest";
import { connectToDisplay } from "../../packages/chromium-shell/src/x11/connection.ts";
import { startVirtualDisplay } from "./display.ts";

test.runIf(process.platform === "linux")(
  "the virtual screen opens to nobody without its key",
  async () => {
    const { env, stop } = await startVirtualDisplay();
    onTestFinished(stop);
    vi.stubEnv("XAUTHORITY", "/no/such/file");
    await expect(connectToDisplay(env.DISPLAY)).rejects.toThrow("refuses the connection");
    // Another computer with the same home has left its key first.
    const other = "\x01\0\0\x05attic\0\0\0\x12MIT-MAGIC-COOKIE-1\0\x10another screen's";
    const keys = `${env.XAUTHORITY} of both`;
    writeFileSync(keys, Buffer.concat([Buffer.from(other), readFileSync(env.XAUTHORITY)]));
    vi.stubEnv("XAUTHORITY", keys);
    expect((await connectToDisplay(env.DISPLAY)).screen).toEqual({ width: 1440, height: 900 });
  },
);
