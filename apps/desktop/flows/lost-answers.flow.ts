import { expect, test } from "vitest";
import type { Trial } from "../../hq/src/trials/trial-file.ts";
import { conversation, endOfReply, openChat, send, unsent } from "./support/chat.ts";
import { button, card, mainButton } from "./support/controls.ts";
import { runningHqs } from "./support/hq-processes.ts";
import { playTrial } from "./support/hq-trial.ts";
import { openSettings } from "./support/settings.ts";

test.each<{ told: string; reads: Partial<NonNullable<Trial["http"]>[number]> }>([
  { told: "at once", reads: {} },
  { told: "after 0.6 s", reads: { delayMs: 600 } },
  { told: "after 4 s", reads: { delayMs: 4000 } },
  { told: "once it is back", reads: { drop: true } },
])("a mail is sent and an account removed if the HQ shows it $told", async ({ reads }) => {
  const app = await openChat(50);
  const { page, home } = app;
  const doubts = page.getByText(/did not answer|may (still |not )?have/);
  const loseAnswer = () =>
    playTrial(home.data, {
      speed: 50,
      http: [
        { route: "POST /accounts/commands", loseAnswer: true, times: 1 },
        { route: "GET /accounts", ...reads },
      ],
    });
  const isKnown = async () => {
    if (!reads.drop) return;
    await doubts.waitFor();
    playTrial(home.data, { speed: 50 });
  };
  await send(app, "/held-send");
  await endOfReply(app);
  const yes = button(conversation(app), "Send: Send an email to Ada");
  await expect.poll(() => yes.isEnabled()).toBe(true);
  loseAnswer();
  await yes.click();
  await openSettings(page, "Connectors (MCP)");
  await isKnown();
  const postbox = card(page, "Postbox");
  await postbox.getByText("Sent", { exact: true }).waitFor();
  await expect.poll(() => doubts.count()).toBe(0);

  await button(postbox, /^Remove: /).click();
  loseAnswer();
  await button(postbox, "Remove").click();
  await isKnown();
  await postbox.getByText("No Postbox accounts yet.").waitFor();
  await expect.poll(() => doubts.count()).toBe(0);
});

const frames = { skip: Array.from({ length: 500 }, (_, seq) => seq + 1) };

/** The HQ says nothing of what it does, and refuses whatever comes twice. */
test.each([0, 600, 4000])(
  "a delivered steer stands in its chat alone after a reload, with an HQ that takes %i ms",
  async (delayMs) => {
    const app = await openChat(5);
    const { page, api, home } = app;
    await send(app, "/wait 3600");
    await conversation(app).getByText("Let me think about it").waitFor();
    const [chat] = (await api.chatListConversations()).items;
    if (!chat) throw new Error("There is no chat");
    const said = async () =>
      (await api.chatGetInitialState(chat)).messages.flatMap(({ content }) =>
        content.type === "user" ? content.text : [],
      );
    const commands = [{ type: "enqueue_input", delayMs }];
    playTrial(home.data, { plain: true, speed: 5, frames, commands });
    await send(app, "use the blue one");
    await expect.poll(said).toEqual(["/wait 3600", "use the blue one"]);
    await page.reload();
    await conversation(app).getByText("use the blue one", { exact: true }).waitFor();
    await expect.poll(() => page.locator("form[data-sending]").count()).toBe(0);
    expect(await conversation(app).getByText("use the blue one", { exact: true }).count()).toBe(1);
    expect(await unsent(app).count()).toBe(0);
  },
);

test("a steer that its reply didn't hear comes back, also to the next page", async () => {
  const app = await openChat(1);
  const { page, home } = app;
  await send(app, "/step 3600");
  await conversation(app).getByText("build.sh").waitFor();
  await send(app, "use the blue one");
  await conversation(app).getByText("Steered · Pending").waitFor();
  await page.reload();
  for (const pid of runningHqs(home.data)) process.kill(pid, "SIGKILL");
  await unsent(app).getByText("use the blue one").waitFor();
  await page.reload();
  await unsent(app).getByText("use the blue one").waitFor();
  expect(await unsent(app).getByRole("listitem").count()).toBe(1);
});

test("only a name that the HQ knows is told as taken", async () => {
  const { page, home, api } = await openChat();
  await api.credentialsSet("anthropic-api-key:default", "sk-ant-secret");
  const error = "Five of them are enough.";
  const refused = { status: 409, body: { code: "validation_failed", error, retryable: false } };
  const routes = ["POST /agents", "POST /runtime/mcp/servers"];
  playTrial(home.data, { http: routes.map((route) => ({ route, ...refused })) });
  await page.getByRole("link", { name: "Create agent" }).click();
  await page.getByLabel("Agent name").fill("Scout");
  await mainButton(page, "Create and open chat").click();
  await page.getByText(error).waitFor();

  await openSettings(page, "Connectors (MCP)");
  await button(page, "Add Connector").click();
  const dialog = page.getByRole("dialog");
  await dialog.getByLabel("Name", { exact: true }).fill("library");
  await dialog.getByLabel("URL").fill("https://library.example.com/mcp");
  await button(dialog, "Connect").click();
  await dialog.getByText("Could not add the connector.").waitFor();
});
