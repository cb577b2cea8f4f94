import { startVirtualDisplay } from "../../../../tools/system/display.ts";
import { startKeyringSession } from "../../../../tools/system/keyring-session.ts";

/** Gives the flows a screen and a keychain where the machine has none. Runs once, before them all. */
export default async function setUp(): Promise<() => Promise<void>> {
  const stopKeyring = await startKeyringSession();
  if (process.env.DISPLAY) return stopKeyring;
  const display = await startVirtualDisplay("1600x1000");
  process.env.DISPLAY = display.name;
  return async () => {
    display.stop();
    await stopKeyring();
  };
}
