/** A shorter text isn't a secret, and would be cut out of the middle of words. */
const SHORTEST_SECRET = 8;

/** What a provider answered to a refused exchange, without what it repeats of the request. */
export async function refusalText(answer: Response, secrets: readonly string[]): Promise<string> {
  const text = await answer.text().catch(() => "");
  return secrets
    .filter(({ length }) => length >= SHORTEST_SECRET)
    .reduce((rest, secret) => rest.replaceAll(secret, "…"), text);
}
