import { errorCode } from "./account-messages.ts";
import { type AccountClerk, noNavigate } from "./account-sdk.ts";
import type { Attempts } from "./attempts.ts";
import { withTimeLimit } from "./time-limit.ts";

/** The service opens no session beside another, and may know of one that nobody uses any more. */
export async function besideNoSession(
  clerk: () => AccountClerk,
  attempts: Attempts,
  start: () => Promise<void>,
): Promise<void> {
  await endLeftSession(clerk, attempts);
  try {
    await start();
  } catch (error) {
    const { client } = clerk();
    if (errorCode(error) !== "session_exists" || !client) throw error;
    // The answer that told of it was lost.
    await withTimeLimit(client.reload());
    await endLeftSession(clerk, attempts);
    await start();
  }
}

async function endLeftSession(clerk: () => AccountClerk, attempts: Attempts): Promise<void> {
  await withTimeLimit(attempts.whenDropped());
  const { session, client, signOut } = clerk();
  if (session || !client?.signedInSessions.length) return;
  await withTimeLimit(signOut(noNavigate, {})).catch((error) => {
    // After a sign-out without a connection its token is gone: the service may not know who asks.
    if (!errorCode(error)) throw error;
  });
}
