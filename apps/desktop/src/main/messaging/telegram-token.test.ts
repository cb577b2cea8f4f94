import { expect, onTestFinished, test } from "vitest";
import { type Answer, startAnsweringServer } from "../hq-connection/testing/answering-server.ts";
import { verifyTelegramToken } from "./telegram-token.ts";

async function botApi(answer: Answer) {
  const server = await startAnsweringServer(() => answer);
  onTestFinished(server.close);
  return server;
}

test("whatever is typed stays one segment of the address", async () => {
  const api = await botApi({ body: { ok: true, result: { username: "a_bot", first_name: "A" } } });
  const bot = await verifyTelegramToken(api.url, "1:a/../logOut?#");
  expect(bot).toEqual({ username: "a_bot", firstName: "A" });
  expect(api.lines()).toEqual(["GET /bot1:a%2F..%2FlogOut%3F%23/getMe"]);
});

test.each<[Answer, string]>([
  [{ status: 404 }, "Telegram API error: 404 Not Found"],
  [{ body: { ok: false } }, "Invalid token"],
  [{ body: { ok: false, description: "No bot at /bot12:secret" } }, "No bot at /bot<token>"],
  [{ body: { ok: true } }, "Unexpected response from Telegram API"],
  [{ body: "<html>Sign in to this network</html>" }, "Unexpected response from Telegram API"],
  [{ isLost: true }, "Telegram did not answer. Check your connection, then try again."],
])("the answer %j fails with %j", async (answer, message) => {
  const api = await botApi(answer);
  await expect(verifyTelegramToken(api.url, "12:secret")).rejects.toMatchObject({ message });
});
