const SECOND = 1000;
const MINUTE = 60 * SECOND;
const HOUR = 60 * MINUTE;
const DAY = 24 * HOUR;

/** How long ago something was, in the largest unit that it fills. */
export function relativeTime(time: string, now = Date.now()): string {
  const since = Math.max(0, now - Date.parse(time));
  if (Number.isNaN(since)) return "unknown";
  if (since < MINUTE) return `${Math.floor(since / SECOND)}s ago`;
  if (since < HOUR) return `${Math.floor(since / MINUTE)} min ago`;
  return since < DAY ? `${Math.floor(since / HOUR)}h ago` : `${Math.floor(since / DAY)}d ago`;
}
