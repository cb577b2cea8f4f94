import { expect, test } from "vitest";
import { createSettingsStore } from "../src/main/settings/settings-store.ts";
import type { RunningApp } from "./support/app.ts";
import { nameHq, signUp, skipPhone } from "./support/first-run.ts";
import { shared, startWithCloud } from "./support/shared.ts";

interface ProviderSignIn {
  readonly provider: string;
  readonly button: string;
  readonly credentials: readonly string[];
  /** What the user does with the address to which the provider's page leads. */
  finish(app: RunningApp, returned: URL): Promise<unknown>;
}

const signIns: ProviderSignIn[] = [
  {
    provider: "Anthropic",
    button: "Sign in with Claude",
    credentials: ["anthropic-api-key:default", "anthropic-oauth-refresh:default"],
    async finish({ page }, { searchParams }) {
      const code = `${searchParams.get("code")}#${searchParams.get("state")}`;
      await page.getByLabel("Code from Claude").fill(code);
      await page.keyboard.press("Enter");
    },
  },
  {
    provider: "OpenAI",
    button: "Sign in with ChatGPT",
    credentials: ["openai-api-key:default", "openai-oauth-refresh:default"],
    async finish(_app, returned) {
      expect(returned.port).toBe("1455");
      const forged = new URL(returned);
      forged.searchParams.set("state", "forged");
      expect((await fetch(forged)).status).toBe(400);
      await fetch(returned);
    },
  },
  {
    provider: "OpenRouter",
    button: "Sign in with OpenRouter",
    credentials: ["openrouter-api-key:default"],
    finish: (_app, returned) => fetch(returned),
  },
];

const openPhoneStep = shared(
  async () => {
    const app = await startWithCloud({});
    await signUp(app.page, app.cloud);
    await nameHq(app.page, "Attic Mac");
    return app;
  },
  async ({ page, api, home }) => {
    for (const key of await api.credentialsList()) await api.credentialsRemove(key);
    await createSettingsStore(home.data).set({ setupCompletedAt: undefined });
    await page.reload();
  },
);

test.each(signIns)("$button", async ({ provider, button, credentials, finish }) => {
  const app = await openPhoneStep();
  const { page, api, control } = app;
  await skipPhone(page);
  await page.getByRole("button", { name: provider, exact: false }).first().click();
  await page.getByRole("button", { name: `Continue with ${provider}` }).click();
  await page.getByRole("button", { name: button }).click();

  await expect.poll(() => control.opened()).toHaveLength(1);
  const [opened] = await control.opened();
  const answer = await fetch(opened?.target ?? "", { method: "POST", redirect: "manual" });
  const returned = new URL(answer.headers.get("location") ?? "");
  await finish(app, returned);

  await page.getByRole("heading", { name: "You are all set" }).waitFor();
  expect(await api.credentialsList()).toEqual(credentials);
  const written = [app.output(), await api.logsRead("km"), await api.logsRead("gateway")].join();
  expect(written).not.toContain(returned.searchParams.get("code"));
  expect(written).not.toMatch(/(access|refresh|openrouter)-[0-9a-f]{32}/);
});
