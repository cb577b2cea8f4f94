import { expect, test } from "vitest";
import { withoutSecrets } from "./without-secrets.ts";

test("a secret goes whole, also when another one begins it, and words stay", () => {
  const text = "No such key: sk-live-1234 (sk-live)";
  expect(withoutSecrets(text, ["key", "sk-live", "sk-live-1234"])).toBe("No such key: … (…)");
  const record = '{"keyData":"abc"}';
  expect(withoutSecrets(JSON.stringify({ error: record }), [record])).toBe('{"error":"…"}');
});
