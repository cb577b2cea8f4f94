import { appendFileSync, globSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { card, focusReaches, hasFocus } from "./support/controls.ts";
import { runningHqs } from "./support/hq-processes.ts";
import { hqRequests } from "./support/hq-requests.ts";
import { playTrial } from "./support/hq-trial.ts";
import { openSettings } from "./support/settings.ts";
import { sharedApp } from "./support/shared.ts";

test("a provider's key is added, checked, replaced and removed, and never seen again", async () => {
  const { page, api, home, output } = await sharedApp();
  await api.agentsList();
  const google = card(page, "Google");
  const addKey = google.getByRole("button", { name: "Add key for Google" });
  const saveKey = async (key: string) => {
    await page.getByLabel("API key").fill(key);
    await page.keyboard.press("Enter");
  };

  // Nobody knows which keys there are: no badge, and no name that might replace one.
  playTrial(home.data, { http: [{ route: "GET /credentials", status: 503 }] });
  await openSettings(page, "AI Providers");
  await page.getByRole("alert").getByText("Could not read the keys").waitFor();
  expect(await page.getByText("No key", { exact: true }).count()).toBe(0);
  await addKey.click();
  expect(await page.getByLabel("Key name").inputValue()).toBe("");
  await page.keyboard.press("Escape");
  playTrial(home.data, {});
  await page.getByRole("button", { name: "Try again" }).click();
  await google.getByText("No key", { exact: true }).waitFor();

  await addKey.click();
  expect(await page.getByLabel("Key name").inputValue()).toBe("default");
  await saveKey("  very-secret-1  ");
  await google.getByText(/^Key accepted · checked \d/).waitFor();
  await google.getByText(/^Accepted · checked \d/).waitFor();

  const update = google.getByRole("button", { name: "Update" });
  await update.click();
  await saveKey("very-secret-invalid");
  await page.getByText("The provider did not accept the key.").waitFor();
  await page.keyboard.press("Escape");
  await google.getByText(/^Key accepted · checked \d/).waitFor();

  // One that can't be checked may be right, so it is saved.
  playTrial(home.data, { http: [{ route: "POST /credentials/*", status: 503, times: 1 }] });
  await update.click();
  await saveKey("very-secret-invalid");
  await google.getByText("Key not accepted").waitFor();
  await openSettings(page, "AI Providers");
  await google.getByText("Not accepted", { exact: true }).waitFor();
  expect(hqRequests(home.data, "PUT /credentials/provider/google/default")).toHaveLength(2);

  const written = globSync(join(home.data, "**/*.{log,json,jsonl}"));
  expect(written).toContain((await api.logsPaths()).km);
  const traces = [output(), await page.content(), ...written.map((file) => readFileSync(file))];
  expect(traces.filter((trace) => trace.includes("very-secret"))).toEqual([]);

  const remove = google.getByRole("button", { name: "Remove key default from Google" });
  await remove.click();
  await page.keyboard.press("Enter");
  expect(await hasFocus(remove)).toBe(true);
  await remove.click();
  playTrial(home.data, { http: [{ route: "DELETE /credentials/*", status: 503, times: 1 }] });
  await google.getByRole("button", { name: "Yes, remove" }).click();
  await page.getByRole("alert").waitFor();
  await google.getByRole("button", { name: "Yes, remove" }).click();
  await google.getByText("No key", { exact: true }).waitFor();
  expect(await api.credentialsList()).toEqual([]);
  await focusReaches(google);
});

test("what agents begin with and what the HQ does for them is set, also after a refusal", async () => {
  const { page, api, home } = await sharedApp();
  await api.credentialsSet("openai-api-key:default", "key");
  await api.credentialsSet("brave-api-key:default-2", "another name");
  const refuseOnce = (route: string) =>
    playTrial(home.data, { http: [{ route, status: 400, times: 1 }] });

  await openSettings(page, "Agent defaults");
  await page.getByLabel("Primary model").selectOption("openai/gpt-5-mini");
  await page.getByRole("button", { name: "+ Add fallback" }).click();
  await page.getByLabel("Fallback model 1").selectOption("openai/gpt-4o-mini");
  await expect
    .poll(() => api.settingsGet())
    .toMatchObject({
      defaultModel: "openai/gpt-5-mini",
      defaultFallbackModels: ["openai/gpt-4o-mini"],
    });

  const search = card(page, "Web search");
  const key = search.getByLabel("Brave Search API key");
  await key.fill("invalid-key");
  await page.keyboard.press("Enter");
  await search.getByText("The provider did not accept the key.").waitFor();
  await key.fill("search-key");
  await page.keyboard.press("Enter");
  await search.getByText("••••••••••••••••").waitFor();
  await search.getByRole("button", { name: "Remove" }).click();
  expect(await key.inputValue()).toBe("");
  expect(await api.credentialsList()).not.toContain("brave-api-key:default");

  await openSettings(page, "AI Providers");
  const toDraft = page.getByRole("link", { name: "Return to agent draft" });
  await card(page, "OpenAI").getByText("Not checked", { exact: true }).waitFor();
  expect(await toDraft.count()).toBe(0);
  await page.evaluate("location.hash = '/deploy'");
  await card(page, "Model").getByText("GPT-5 mini").waitFor();
  await openSettings(page, "AI Providers");
  await toDraft.click();
  await page.getByRole("button", { name: /^Advanced/ }).click();
  expect(await page.getByLabel("Fallback model IDs").inputValue()).toBe("openai/gpt-4o-mini");

  await openSettings(page, "Chat");
  const ask = page.getByRole("radio", { name: "Always ask" });
  const lacksKey = page.getByText("Automatic routing needs an OpenRouter key");
  await lacksKey.waitFor();
  refuseOnce("PATCH /message-routing/config");
  await ask.click();
  await page.getByRole("alert").waitFor();
  expect(await ask.isChecked()).toBe(false);
  await focusReaches(ask);
  await ask.click();
  await lacksKey.waitFor({ state: "detached" });
  expect(await ask.isChecked()).toBe(true);

  await openSettings(page, "Browser");
  await page.getByRole("button", { name: "Download browser" }).click();
  await page.getByRole("progressbar").waitFor();
  await openSettings(page, "Browser");
  await page.getByText("The managed browser is installed and updates itself weekly.").waitFor();

  await openSettings(page, "General");
  refuseOnce("PATCH /speech/config");
  await page.getByLabel("Language").selectOption({ label: "German" });
  await page.getByText("The language was not saved. Try again.").waitFor();
  expect(await page.getByLabel("Language").inputValue()).toBe("");
  await page.getByLabel("Language").selectOption({ label: "German" });
  await expect.poll(() => api.speechGetLanguage()).toBe("de");

  await page.setViewportSize({ width: 800, height: 600 });
  for (const name of ["Agent defaults", "Chat", "AI Providers", "Browser", "General"]) {
    await openSettings(page, name);
    await page.getByRole("main").getByRole("heading", { level: 3 }).first().waitFor();
    const tooWide = await page
      .locator("main, main *")
      .evaluateAll((elements) =>
        elements.filter((element) => element.getBoundingClientRect().right > 800).map(String),
      );
    expect(tooWide, name).toEqual([]);
  }
});

test("the HQ is restarted after a question, and a companion is chosen", async () => {
  const { page, api, home } = await sharedApp();
  await page.setViewportSize({ width: 800, height: 600 });
  await openSettings(page, "General");
  await page.getByText(/^HQ v\d/).waitFor();
  const before = runningHqs(home.data);
  const restart = card(page, "HQ").getByRole("button", { name: "Restart HQ" });
  const dialog = page.getByRole("dialog", { name: /^Restart .+\?$/ });

  await restart.click();
  await focusReaches(dialog.getByRole("button", { name: "Cancel" }));
  await page.keyboard.press("Escape");
  await focusReaches(restart);
  expect(runningHqs(home.data)).toEqual(before);

  await page.keyboard.press("Enter");
  await dialog.getByRole("button", { name: "Restart HQ" }).click();
  // Whoever reads on meanwhile stays there.
  const about = page.getByRole("heading", { name: "About" });
  await about.scrollIntoViewIfNeeded();
  const place = await about.boundingBox();
  await page.getByText("HQ restarted.").waitFor();
  expect(await api.gatewayGetStatus()).toBe("healthy");
  expect(runningHqs(home.data)).toHaveLength(1);
  expect(runningHqs(home.data)).not.toEqual(before);
  await focusReaches(restart);
  expect(await about.boundingBox()).toEqual(place);

  await page.getByLabel("Show the companion").click();
  await page.getByRole("button", { name: "Farmers" }).click();
  const chosen = page
    .getByRole("group", { name: "Appearance" })
    .getByRole("button", { pressed: true });
  expect(await chosen.allTextContents()).toEqual(["Farmers"]);
});

test("Under the Hood follows both logs, however long they are", async () => {
  const { page, api, control } = await sharedApp();
  await api.agentsList();
  const paths = await api.logsPaths();
  writeFileSync(paths.gateway, Buffer.alloc(100_000_000, `${"old ".repeat(24)}end\n`));
  await page.evaluate("location.hash = '/under-the-hood'");

  const log = page.getByRole("log", { name: "Log" });
  const belowView = () =>
    log.evaluate((view) => view.scrollHeight - view.scrollTop - view.clientHeight);
  await log.getByText("old old").waitFor();
  appendFileSync(paths.gateway, "news of the HQ\n");
  await log.getByText("news of the HQ").waitFor();
  expect((await log.textContent())?.split("\n")).toHaveLength(1000);
  expect(await belowView()).toBeLessThan(2);

  await page.getByRole("tab", { name: "Desktop" }).click();
  appendFileSync(paths.km, "news of the desktop\n");
  await log.getByText("news of the desktop").waitFor();

  await page.getByRole("button", { name: "Open Logs Folder" }).click();
  await expect
    .poll(() => control.opened())
    .toMatchObject([{ target: join(paths.dataDir, "logs") }]);

  await page.getByRole("tab", { name: "Models" }).click();
  await page.getByText("(no provider credentials configured)").waitFor();
  await api.credentialsSet("openai-api-key:default", "key");
  await page.getByRole("button", { name: "Refresh from HQ" }).click();
  await page.getByText("live", { exact: true }).waitFor();
});
