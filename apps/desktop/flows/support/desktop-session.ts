import { startVirtualDisplay } from "../../../../tools/system/display.ts";
import { startKeyringSession } from "../../../../tools/system/keyring-session.ts";

/**
 * Gives the flows a screen and a keychain of their own, apart from those of whoever runs them: on a
 * developer's desktop a followed link would open the browser. Runs once, before them all.
 */
export default async function setUp(): Promise<() => Promise<void>> {
  const stopKeyring = await startKeyringSession();
  const display = await startVirtualDisplay("1600x1000");
  process.env.DISPLAY = display.name;
  return async () => {
    display.stop();
    await stopKeyring();
  };
}
