import type { BridgeApi } from "../../shared/bridge-api.ts";
import { isRecord } from "../../shared/records.ts";
import { memoByIdentity } from "./memo.ts";

declare global {
  interface Window {
    /** Published by the bridge script before the page's own scripts run. */
    readonly api: BridgeApi;
  }
}

/** A failed request brings a record, which is made an error again. */
export function withErrors<Part extends object>(find: () => Part): Part {
  return new Proxy({} as Part, {
    get(_, name) {
      const member: unknown = Reflect.get(find(), name);
      if (isRecord(member)) return withErrors(() => member);
      return typeof member === "function" ? asking(member as Method) : member;
    },
  });
}

type Method = (...args: unknown[]) => unknown;

/** A method stays the same one, as effects may depend on it. */
const asking = memoByIdentity(
  (method: Method): Method =>
    (...args) => {
      const answer = method(...args);
      return answer instanceof Promise ? answer.catch(rebuilt) : answer;
    },
);

function rebuilt(failure: unknown): never {
  throw isRecord(failure) && !(failure instanceof Error)
    ? Object.assign(new Error(), failure)
    : failure;
}

/** Looked up at each call, so that tests can put their own bridge in place. */
export const api: BridgeApi = withErrors(() => window.api);
