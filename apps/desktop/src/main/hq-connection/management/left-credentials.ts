import { errorMessage } from "../../lib/error-message.ts";
import { quietTimeout } from "../../lib/timers.ts";
import type { GatewayManagementClient } from "./gateway-management-client.ts";
import { isGone } from "./management-errors.ts";

type Hq = Pick<GatewayManagementClient, "removeCredential">;

/**
 * Ends credentials that nobody comes back for, as after an application was killed. Each ends a while
 * after it was first seen: until then another computer may still be at it.
 */
export function createLeftCredentials<Client extends Hq>(
  milliseconds: number,
  isWanted: (key: string, hq: Client) => Promise<boolean> = async () => false,
) {
  const doomed = new Set<string>();
  return (hq: Client, keys: readonly string[]): void => {
    for (const key of keys.filter((key) => !doomed.has(key))) {
      doomed.add(key);
      quietTimeout(async () => {
        doomed.delete(key);
        if (!(await isWanted(key, hq))) await endCredential(hq, key);
      }, milliseconds);
    }
  };
}

/** What can't be removed now is removed after the next look at the credentials. */
export const endCredential = (hq: Hq, key: string): Promise<void> =>
  hq.removeCredential(key).catch((error: unknown) => {
    if (isGone(error)) return;
    console.error(`[credentials] could not end one that was left: ${errorMessage(error)}`);
  });
