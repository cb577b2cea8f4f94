import { expect, it } from "vitest";
import { chatApi } from "../chat-state/chat-api.ts";
import { installFakeBridge } from "../testing/fake-bridge.ts";
import { ConversationChatSupersededError, ipcErrorMessage } from "./ipc-error.ts";

const superseded = new ConversationChatSupersededError();
const prefix = "Error invoking remote method 'agents:list': ";

it.each([
  [`${prefix}Error: HQ not running`, "HQ not running"],
  [`${prefix}GatewayHttpError: Gone`, "Gone"],
  [`${prefix}Error: TypeError: x`, "TypeError: x"],
  [`${prefix}No class`, "No class"],
  [`Failed: ${prefix}Error: x`, `Failed: ${prefix}Error: x`],
])("takes the bridge's words off %s", (message, shown) => {
  expect(ipcErrorMessage(new Error(message))).toBe(shown);
});

it("shows a thrown text, or the fallback", () => {
  expect([ipcErrorMessage("x"), ipcErrorMessage("x", ""), ipcErrorMessage(undefined, "y")]).toEqual(
    ["x", "", "y"],
  );
});

it("tells of a lost subscription in the user's words", () => {
  expect(ipcErrorMessage(superseded)).toBe("HQ did not confirm this. Try again.");
});

const apiError = { code: "not_found", error: "Gone", retryable: false };
it.each([
  [{ message: "Gone", apiError }, "Gone", apiError],
  [{ message: "x", kind: "superseded", apiError }, superseded.message, undefined],
])("%#: makes a chat call's failure an error again", async (error, message, record) => {
  installFakeBridge({
    chatGetConversation: () => Promise.reject({ orvantaChatIpcFailure: true, error }),
  });
  const call = chatApi.chatGetConversation({ id: "c1", origin: "gateway" });
  await expect(call).rejects.toThrow(message);
  await expect(call).rejects.toSatisfy((failure) => failure.apiError === record);
});

it("passes on what the bridge itself failed for", async () => {
  const broken = { orvantaChatIpcFailure: true, error: { message: 1 } };
  installFakeBridge({ chatListConversations: () => Promise.reject(broken) });
  await expect(chatApi.chatListConversations()).rejects.toBe(broken);
});
