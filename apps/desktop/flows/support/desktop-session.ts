import { startVirtualDisplay } from "../../../../tools/system/display.ts";

/**
 * Gives the flows a screen of their own, apart from that of whoever runs them: on a developer's
 * desktop a followed link would open the browser. Runs once, before them all.
 */
export default async function setUp(): Promise<() => void> {
  const display = await startVirtualDisplay("1600x1000");
  Object.assign(process.env, display.env);
  return display.stop;
}
