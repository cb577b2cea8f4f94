/*
 * Draws a strip that names the test label, and nothing at all when the label is missing or only
 * spaces, as trimming leaves those empty.
 */
import { api } from "../../lib/api.ts";

export function TestWindowBanner() {
  const label = api.testLabel?.trim();
  if (!label) return null;
  return (
    <div
      role="note"
      aria-label="Test window"
      className="flex h-7 shrink-0 items-center justify-center gap-3 bg-warn px-3 text-on-warn text-small"
    >
      <strong className="truncate" title={label}>
        TEST: {label}
      </strong>
      <span className="shrink-0">This is a test window. Do not sign in with a real account.</span>
    </div>
  );
}
