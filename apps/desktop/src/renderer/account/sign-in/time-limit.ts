import { inTime } from "../../../shared/in-time.ts";
import { CallTimeoutError } from "./account-messages.ts";

const CALL_TIMEOUT_MS = 20_000;

/** A silent service must not leave the user before a screen that never moves. */
export const withTimeLimit = <T>(call: Promise<T>): Promise<T> =>
  inTime(call, CALL_TIMEOUT_MS, new CallTimeoutError());
