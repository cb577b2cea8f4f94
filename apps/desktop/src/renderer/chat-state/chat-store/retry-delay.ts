/** 1, 2, 4, 8 and 16 seconds, then 30 for each further attempt. */
export const reopenDelayMs = (attempt: number): number => Math.min(30_000, 1_000 * 2 ** attempt);
