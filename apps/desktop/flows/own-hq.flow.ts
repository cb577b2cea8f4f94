import { globSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { AFTER_SETUP, startApp, startedAnew } from "./support/app.ts";
import { runningHqs } from "./support/hq-processes.ts";

const hqNames = (data: string) =>
  globSync(join(data, "orvanta/*/hq.json")).map(
    (file) => JSON.parse(readFileSync(file, "utf8")).displayName,
  );

test("a reset HQ makes room for a new one, and the application begins anew", async () => {
  const app = await startApp({ settings: AFTER_SETUP });
  const { api, control, home } = app;
  await api.agentsList();
  const [name] = hqNames(home.data);

  const cancelled = api.hqReset();
  await expect.poll(control.boxes).toMatchObject([{ message: "Reset this HQ?" }]);
  await control.answerBox("Cancel");
  expect(await cancelled).toBe(false);
  expect(runningHqs(home.data)).toHaveLength(1);

  api.hqReset().catch(() => undefined);
  await expect.poll(control.boxes).toHaveLength(1);
  await control.answerBox("Reset HQ");
  const next = await startedAnew(app);
  expect(await next.api.setupStatus()).toEqual({ state: "needs-setup" });
  expect(hqNames(home.data)).toEqual([name, name]);
  expect(runningHqs(home.data)).toEqual([]);
});

test("a restarted HQ tells its version", async () => {
  const { api, home } = await startApp({ settings: AFTER_SETUP });
  await api.agentsList();
  const before = runningHqs(home.data);
  const { hqId } = await api.gatewayGetHqVersion();
  await api.gatewayRestart(hqId);
  expect(runningHqs(home.data)).not.toEqual(before);
  expect(await api.gatewayGetHqVersion()).toMatchObject({
    canRestart: true,
    version: { relation: "same" },
    relay: "disabled",
  });
});
