import type {
  AccountService,
  ConnectedAccount,
  ConnectedAccountsSnapshot,
} from "../../shared/connected-accounts.ts";
import { isRecord } from "../../shared/records.ts";

/** The tool whose call may become a connect-account card. */
export const CONNECT_ACCOUNT_TOOL = "connect_account";

export interface ConnectCardInput {
  readonly service: AccountService;
  readonly account: ConnectedAccount | null;
}

/** What the call wants connected, or null when that isn't one certain service. */
export function parseConnectCardInput(
  input: unknown,
  { services, accounts }: Pick<ConnectedAccountsSnapshot, "services" | "accounts">,
): ConnectCardInput | null {
  if (!isRecord(input)) return null;
  if ("accountId" in input) {
    const account = accounts.find(({ id }) => id === input.accountId);
    const service = services.find(({ id }) => id === account?.serviceId);
    return account && service ? { service, account } : null;
  }
  const matching =
    "serviceId" in input
      ? services.filter(({ id }) => id === input.serviceId)
      : services.filter(({ capabilityId }) => capabilityId === input.capabilityId);
  const [service] = matching;
  return service && matching.length === 1 ? { service, account: null } : null;
}
