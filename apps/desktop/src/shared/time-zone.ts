/**
 * A process keeps the time zone of its start, through any journey. Told that the variable for it is
 * gone, it looks again.
 */
export function refreshTimeZone(env: { TZ?: string | undefined }): void {
  if (env.TZ === undefined) delete env.TZ;
}
