import type { TelegramBot } from "../../shared/integrations.ts";
import { isRecord, parseJson } from "../../shared/records.ts";
import { errorMessage } from "../lib/error-message.ts";
import { withoutSecrets } from "../lib/without-secrets.ts";

const ANSWER_WAIT_MS = 30_000;

export const readTelegramApi = (env: NodeJS.ProcessEnv): string =>
  env.ORVANTA_TELEGRAM_API_URL || "https://api.telegram.org";

/** Asks the Bot API whose token this is. */
export async function verifyTelegramToken(api: string, token: string): Promise<TelegramBot> {
  const segment = encodeURIComponent(token).replaceAll("%3A", ":");
  try {
    return await getMe(`${api}/bot${segment}/getMe`);
  } catch (error) {
    // Failures are shown and logged, and they may quote the address: no cause is passed on.
    throw new Error(withoutSecrets(errorMessage(error), [segment, token], "<token>"));
  }
}

async function getMe(address: string): Promise<TelegramBot> {
  const response = await fetch(address, { signal: AbortSignal.timeout(ANSWER_WAIT_MS) }).catch(
    noAnswer,
  );
  if (!response.ok) {
    throw new Error(`Telegram API error: ${response.status} ${response.statusText}`);
  }
  // A network's sign-in page answers for everybody.
  const body = parseJson(await response.text().catch(noAnswer));
  const { ok, description, result } = isRecord(body) ? body : {};
  if (ok === false) {
    throw new Error(typeof description === "string" && description ? description : "Invalid token");
  }
  const { username, first_name: firstName } = isRecord(result) ? result : {};
  if (typeof username !== "string" || typeof firstName !== "string") {
    throw new Error("Unexpected response from Telegram API");
  }
  return { username, firstName };
}

function noAnswer(): never {
  throw new Error("Telegram did not answer. Check your connection, then try again.");
}
