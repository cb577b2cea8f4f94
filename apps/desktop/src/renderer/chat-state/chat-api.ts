import type { BridgeApi } from "../../shared/bridge-api.ts";
import { isChatIpcFailure, unwrapChatIpcResult } from "../asking/ipc-error.ts";
import { api } from "../lib/bridge.ts";

type ChatMethods = Extract<keyof BridgeApi, `chat${string}`>;

export type ChatApi = Pick<BridgeApi, ChatMethods>;

/** The bridge's chat methods; their failures are errors again and carry the HQ's own record. */
export const createChatApi = (bridge: () => BridgeApi): ChatApi =>
  new Proxy({} as ChatApi, {
    get: (_, method: ChatMethods) => {
      const call = bridge()[method] as (...args: unknown[]) => unknown;
      return (...args: unknown[]) => {
        const answer = call(...args);
        return answer instanceof Promise ? answer.catch(rebuild) : answer;
      };
    },
  });

export const chatApi = createChatApi(api);

function rebuild(failure: unknown): never {
  if (isChatIpcFailure(failure)) unwrapChatIpcResult(failure);
  throw failure;
}
