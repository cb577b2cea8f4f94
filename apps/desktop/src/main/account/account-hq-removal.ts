import type { MessageBoxOptions } from "electron";
import { visibleText } from "../../shared/visible-text.ts";
import { signInForHqs } from "./account-hqs.ts";
import { type ConfiguredHqDeps, configuredHqId } from "./configured-hq.ts";
import type { AccountGateway, ControlPlaneClient } from "./control-plane-client.ts";
import { isLastHqWithoutPhone, withLastHqGuard } from "./last-hq-guard.ts";
import { tokenSession } from "./token-claims.ts";

const MAX_ID_LENGTH = 256;
const REMOVE_BUTTON = 1;

export interface AccountHqRemovalDeps extends ConfiguredHqDeps {
  readonly client: ControlPlaneClient;
  readonly getToken: () => Promise<string | null>;
  /** Answers with the index of the chosen button. */
  readonly showMessageBox: (options: MessageBoxOptions) => Promise<number>;
}

/**
 * Removes another HQ from the account, once the user has confirmed it; false when they didn't. A
 * second call for the same HQ joins the first.
 */
export function createAccountHqRemoval(deps: AccountHqRemovalDeps) {
  const { client, getToken, showMessageBox } = deps;
  const running = new Map<string, Promise<boolean>>();

  /** The bearer itself is renewed while someone reads the question. */
  const currentSession = async () => {
    const token = await getToken();
    return token ? tokenSession(token) : null;
  };

  const refuseThisMac = async (target: string) => {
    if (target === (await configuredHqId(deps))) {
      throw new Error("Use Reset HQ for the HQ configured on this Mac.");
    }
  };

  /** Runs before the question and again after it: the account may have changed meanwhile. */
  const check = async (target: string): Promise<{ session: string; hq: AccountGateway }> => {
    const session = await currentSession();
    if (!session) throw signInForHqs();
    await refuseThisMac(target);
    const hq = (await client.listGateways()).find(
      ({ gatewayId, status }) => gatewayId === target && status === "active",
    );
    if (!hq) throw new Error("This HQ is no longer available on your account. Reload the list.");
    await refuseThisMac(target);
    if ((await currentSession()) !== session) throw sessionChanged();
    return { session, hq };
  };

  const remove = async (target: string): Promise<boolean> => {
    const { session, hq } = await check(target);
    const isLast = await isLastHqWithoutPhone(client, target);
    const choice = await showMessageBox(withLastHqGuard(accountHqRemovalDialog(hq), isLast));
    if (choice !== REMOVE_BUTTON) return false;
    if ((await check(target)).session !== session) throw sessionChanged();
    await client.deleteGateway(target);
    return true;
  };

  return async (target: unknown): Promise<boolean> => {
    if (typeof target !== "string" || !target.trim() || target.length > MAX_ID_LENGTH) {
      throw new Error("Choose an HQ from your account.");
    }
    const removal = running.get(target) ?? remove(target).finally(() => running.delete(target));
    running.set(target, removal);
    return removal;
  };
}

function accountHqRemovalDialog({ displayName, gatewayId }: AccountGateway): MessageBoxOptions {
  return {
    type: "warning",
    title: "Remove HQ from account",
    message: `Remove ${visibleText(displayName || "HQ")} from your account?`,
    detail: `HQ id: ${gatewayId}\n\nThis revokes this HQ’s remote phone and browser access through your account. Local HQ files are kept. This does not stop the HQ process.`,
    buttons: ["Cancel", "Remove from account"],
    defaultId: 0,
    cancelId: 0,
    noLink: true,
  };
}

const sessionChanged = () =>
  new Error("Your account session changed. Reload the HQ list and try again.");
