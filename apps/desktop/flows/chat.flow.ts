import { expect, test } from "vitest";
import { startApp } from "./support/app.ts";

test("try", async () => {
  const app = await startApp({ settings: { setupCompletedAt: "2026-01-01T00:00:00Z" } });
  await new Promise((r) => setTimeout(r, 8000));
  await app.page.screenshot({ path: "/tmp/chatdev/real.png" });
  console.log(app.output().slice(-3000));
  expect(1).toBe(1);
});
