import { expect, test, vi } from "vitest";
import { ensureSystemPrograms, keyring, virtualDisplay } from "./packages.ts";

test("a system with other packages than Debian's is told which programs it lacks", async () => {
  vi.stubEnv("PATH", "/no/such/folder");
  await expect(ensureSystemPrograms([virtualDisplay, keyring])).rejects.toThrow(
    "These programs are missing: Xvfb, gnome-keyring-daemon. Install them, then try again.",
  );
});
