const CODE_LIFE_MS = 5 * 60_000;

/** A new code that has ended or lives too long shows that this computer's clock isn't the account's. */
export function endOnOurClock(expiresAt: number): number {
  const now = Date.now();
  return expiresAt > now && expiresAt <= now + CODE_LIFE_MS ? expiresAt : now + CODE_LIFE_MS;
}
