/** How the keys of AI providers and of the analytics service begin. */
export const KEY_PREFIXES = ["sk-", "phc_", "phx_"] as const;
/** `{"` in Base64, with which every JSON Web Token begins. */
export const JWT_START = "eyJ";

const SECRET_SEGMENT = [...KEY_PREFIXES, JWT_START];
const SECRET_RUN = /[\w+=-]{20,}/g;

export const looksLikeSecret = (text: string): boolean =>
  SECRET_SEGMENT.some((start) => text.startsWith(start)) ||
  (text.match(SECRET_RUN) ?? []).some(isMixedRun);

export const isMixedRun = (run: string): boolean => /\d/.test(run) && /[A-Za-z]/.test(run);
