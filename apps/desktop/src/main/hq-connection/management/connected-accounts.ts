import {
  type AccountCommand,
  type AccountCommandAnswer,
  type AccountRefusal,
  accountCommandResult,
  accountRefusal,
  accountsSnapshot,
  type ConnectedAccountsSnapshot,
  type HeldActionAnswer,
  heldAction,
} from "../../../shared/connected-accounts.ts";
import { isRecord, parseJson } from "../../../shared/records.ts";
import { GatewayHttpError } from "../../lib/failures.ts";
import { acceptUnread, answerText, fromHq, hqJson } from "./hq-fetch.ts";
import { GET, type HqRequests, POST } from "./hq-requests.ts";

/** As long as a remote HQ may take, and no longer: what lies below the accounts waits for them. */
const READ_TIMEOUT_MS = 10_000;

/** Null from an HQ that knows no accounts. */
export async function readConnectedAccounts(
  hq: HqRequests,
): Promise<ConnectedAccountsSnapshot | null> {
  const answer = await hq.send(GET`/accounts`, { timeoutMs: READ_TIMEOUT_MS });
  if (answer.ok) return hqJson(answer, "accounts", accountsSnapshot);
  await acceptUnread(answer);
  if (answer.status === 404) return null;
  throw new Error(`The HQ could not read the accounts (HTTP ${answer.status}).`);
}

export async function readConnectedAccountAction(
  hq: HqRequests,
  actionId: string,
): Promise<HeldActionAnswer> {
  const answer = await hq.send(GET`/accounts/actions/${actionId}`);
  if (!answer.ok) return refusalOf(answer);
  return { ok: true, detail: await hqJson(answer, "heldAction", heldAction) };
}

/** A command that starts a sign-in also opens its page. */
export async function sendConnectedAccountCommand(
  hq: HqRequests,
  command: AccountCommand,
  openBrowser: (address: string) => Promise<void>,
): Promise<AccountCommandAnswer> {
  const answer = await hq.send(POST`/accounts/commands`, { body: command });
  if (!answer.ok) return refusalOf(answer);
  const result = await hqJson(answer, "accountCommand", accountCommandResult);
  if (result.signIn) {
    const { authorizeUrl } = result.signIn;
    if (!["https:", "http:"].includes(new URL(authorizeUrl).protocol)) {
      throw new Error("The HQ sent a sign-in address that is not a web page.");
    }
    await openBrowser(authorizeUrl);
  }
  return { ok: true, result };
}

/** Fails where the HQ itself hasn't said a word: it may have done what was asked. */
async function refusalOf(answer: Response): Promise<AccountRefusal> {
  const { status } = answer;
  const text = await answerText(answer);
  const parsed = parseJson(text);
  const body = isRecord(parsed) ? parsed : {};
  const said = typeof body.error === "string" && body.error;
  if (status >= 500 && !said) throw new GatewayHttpError(status, "accounts", text);
  const hasReason = isRecord(body.details) && typeof body.details.reason === "string";
  return {
    ok: false,
    status,
    error: hasReason ? fromHq(body, "accountRefusal", accountRefusal) : null,
    message: said || `HQ answered ${status}`,
  };
}
