import type { IssuedGateway } from "../keychain/keychain-store.ts";
import { generateToken } from "../keychain/token.ts";
import { chooseChatToken } from "./chat-token.ts";
import {
  bearerHqId,
  chatToken,
  type HqContext,
  issuedGateway,
  managementToken,
} from "./hq-context.ts";
import { hasMarker, writeMarker } from "./marker-files.ts";
import type { Operation } from "./operation.ts";

/** What a start needs from the keychain. */
export interface StartSecrets {
  readonly management: string | null;
  readonly chat: string | null;
  readonly issued: IssuedGateway | null;
}

export async function readStartSecrets(hq: HqContext, run: Operation): Promise<StartSecrets> {
  const management = await run.wait(managementToken(hq));
  const chat = await run.wait(chatToken(hq));
  const issued = hq.controlPlaneUrl ? await run.wait(issuedGateway(hq)) : null;
  return { management, chat, issued };
}

export interface StartBearers {
  readonly management: string;
  readonly chat: string;
  /** A new chat token replaces a long-lived one: done once the HQ answers with it. */
  readonly isChatRotation: boolean;
}

/**
 * Chooses the bearers and stores new ones before the HQ starts, so that a start that fails leaves
 * them for the next.
 */
export async function settleBearers(
  hq: HqContext,
  run: Operation,
  stored: StartSecrets,
): Promise<StartBearers> {
  const { dir } = hq.folder;
  const wasRenewed = await run.wait(hasMarker(dir, "hq-bearer-rotated"));
  const management = wasRenewed && stored.management?.trim() ? stored.management : generateToken();
  const chat = await chooseChatToken(hq, run, stored.chat, management);

  const hqId = await run.wait(bearerHqId(hq));
  if (management !== stored.management) {
    await run.wait(hq.keychain.setGatewayToken(hqId, management));
  }
  if (chat.token !== stored.chat) await run.wait(hq.keychain.setChatToken(hqId, chat.token));
  if (!wasRenewed) await run.wait(writeMarker(dir, "hq-bearer-rotated"));
  if (chat.marker) await run.wait(writeMarker(dir, chat.marker));
  const isChatRotation = chat.marker === "hq-chat-token-switched";
  return { management, chat: chat.token, isChatRotation };
}
