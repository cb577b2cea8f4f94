import type { ProviderKeyCheck } from "../../../shared/models.ts";
import {
  isTrialKeyName,
  newTrialKeyName,
  parseProviderSecretKey,
  providerSecretKey,
} from "../../../shared/provider-credentials.ts";
import type { GatewayManagementClient } from "../../hq-connection/management/gateway-management-client.ts";
import {
  createLeftCredentials,
  endCredential,
} from "../../hq-connection/management/left-credentials.ts";

type TrialHq = Pick<GatewayManagementClient, "setCredential" | "removeCredential">;

/** Longer than any trial takes. */
const LEFT_BEHIND_MS = 60_000;

/**
 * A key that its provider refuses must neither pass for a connection nor take the place of one that
 * works. The HQ can only check what it holds, so each key is tried under a name of its own.
 */
export function createKeyTrials(
  check: (provider: string, keyName: string) => Promise<ProviderKeyCheck>,
) {
  const endLater = createLeftCredentials(LEFT_BEHIND_MS);
  return {
    async refuseWrongKey(hq: TrialHq, provider: string, value: string): Promise<void> {
      const keyName = newTrialKeyName();
      const trial = providerSecretKey(provider, keyName);
      try {
        await hq.setCredential(trial, value);
        const answer = await check(provider, keyName).catch(() => null);
        if (answer?.result === "not_accepted") {
          throw new Error("The provider did not accept the key. Check it and save it again.");
        }
      } finally {
        await endCredential(hq, trial);
      }
    },

    /**
     * A trial that never ended, as when the application was killed, ends a while after this look:
     * another computer may still be at it.
     */
    leaveOut(hq: TrialHq, keys: readonly string[]): string[] {
      const trials = keys.filter((key) =>
        isTrialKeyName(parseProviderSecretKey(key)?.keyName ?? ""),
      );
      endLater(hq, trials);
      return keys.filter((key) => !trials.includes(key));
    },
  };
}
