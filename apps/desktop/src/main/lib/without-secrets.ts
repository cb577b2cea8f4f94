/** A shorter text isn't a secret, and would be cut out of the middle of words. */
const SHORTEST_SECRET = 6;

/** For what is shown or logged: a refusal may repeat the secret that it refuses, even within JSON. */
export const withoutSecrets = (text: string, secrets: readonly string[], mark = "…"): string =>
  secrets
    .flatMap((secret) => [secret, JSON.stringify(secret).slice(1, -1)])
    .filter(({ length }) => length >= SHORTEST_SECRET)
    // One may begin with another, and its end would stay.
    .toSorted((a, b) => b.length - a.length)
    .reduce((rest, secret) => rest.replaceAll(secret, mark), text);
