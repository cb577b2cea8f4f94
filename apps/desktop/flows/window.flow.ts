import { expect, test } from "vitest";
import { startApp } from "./support/app.ts";

test("the application opens its window and the page reaches it", async () => {
  const { page, api } = await startApp();
  expect(await api.getBuildInfo()).toEqual({ version: await api.getVersion(), channel: "dev" });
  await expect(api.hqRename("x")).rejects.toThrow(/No handler registered/);
  expect(await page.title()).toBe("orvanta");
});
