import { errorMessage } from "../../lib/error-message.ts";
import { generateToken } from "../keychain/token.ts";
import { otherMacUserExists } from "../process/other-users.ts";
import { chatToken, type HqContext } from "./hq-context.ts";
import { hasMarker, type Marker, removeMarker, writeMarker } from "./marker-files.ts";
import type { Operation } from "./operation.ts";

/** The chat token of a start, and what its folder is to remember of it. */
export interface ChatTokenChoice {
  readonly token: string;
  readonly marker?: Marker;
}

export async function chooseChatToken(
  hq: HqContext,
  run: Operation,
  stored: string | null,
  management: string,
): Promise<ChatTokenChoice> {
  const { dir } = hq.folder;
  const wasRotated = await run.wait(hasMarker(dir, "hq-chat-token-rotated"));
  if (!stored?.trim() || stored.trim() === management.trim()) {
    const first = { token: generateToken() };
    return wasRotated ? first : { ...first, marker: "hq-chat-token-rotated" };
  }
  if (wasRotated) return { token: stored };
  const marker = "hq-chat-token-switched";
  // An earlier start has stored and uploaded the new token, but didn't come to its end.
  if (await run.wait(hasMarker(dir, marker))) return { token: stored, marker };
  if (await run.wait(rotationAllowed(hq))) {
    const fresh = generateToken();
    if (await run.wait(uploaded(hq, fresh))) return { token: fresh, marker };
  }
  return { token: stored };
}

export async function finishChatTokenRotation(hq: HqContext): Promise<void> {
  await writeMarker(hq.folder.dir, "hq-chat-token-rotated");
  await removeMarker(hq.folder.dir, "hq-chat-token-switched");
  try {
    await hq.onChatTokenRotated?.();
  } catch (error) {
    console.warn(`[km] the chat token notice failed: ${errorMessage(error)}`);
  }
}

/** Whether the next start replaces the chat token. */
export async function chatTokenRotationDue(hq: HqContext): Promise<boolean> {
  const { dir } = hq.folder;
  if (await hasMarker(dir, "hq-chat-token-rotated")) return false;
  if (await hasMarker(dir, "hq-chat-token-switched")) return true;
  return Boolean((await chatToken(hq))?.trim()) && rotationAllowed(hq);
}

async function rotationAllowed({ chatTokenRotation }: HqContext) {
  return chatTokenRotation === "other-users"
    ? otherMacUserExists()
    : chatTokenRotation === "always";
}

async function uploaded(hq: HqContext, token: string): Promise<boolean> {
  try {
    return await hq.uploadChatToken(token);
  } catch (error) {
    const reason = errorMessage(error);
    console.warn(`[km] the new chat token was not uploaded; the next start tries again: ${reason}`);
    return false;
  }
}
