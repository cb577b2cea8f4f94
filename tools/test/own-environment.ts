import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { directHere } from "../lib/run.mjs";

/**
 * Some of these lead the application, its HQ, its services or its browser to their data, or to the
 * keychain of KDE.
 */
const LEADS_TO_DATA = /^(CLOUD|ELECTRON|KDE|KM|ORVANTA|XDG|ZELK)_/;

/**
 * Runs once, before all tests. They and what they start find a home of their own, not the data of
 * whoever runs them, and no proxy on the way to each other.
 */
export default function setUp(): () => void {
  for (const name of Object.keys(process.env)) {
    if (LEADS_TO_DATA.test(name)) delete process.env[name];
  }
  const home = mkdtempSync(join(tmpdir(), "orvanta-home-"));
  Object.assign(process.env, directHere(process.env), { HOME: home, USERPROFILE: home });
  return () => rmSync(home, { recursive: true, force: true, maxRetries: 5 });
}
