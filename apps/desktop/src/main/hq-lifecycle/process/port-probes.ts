import { connect } from "node:net";
import { isRecord } from "../../../shared/records.ts";
import { errorMessage, withCauses } from "../../lib/error-message.ts";
import { errorCode } from "../../lib/files.ts";

const ANSWER_TIMEOUT_MS = 1500;

/** Who answers at a management port. */
export type PortOwnerAnswer =
  | { readonly type: "free" }
  | { readonly type: "unknown"; readonly reason: string }
  | { readonly type: "owner"; readonly startedAt: string };

export async function defaultPortOwnerProbe(port: number): Promise<PortOwnerAnswer> {
  const unknown = (reason: string) => ({ type: "unknown", reason }) as const;
  let answer: Response;
  let text: string;
  try {
    answer = await fetch(`http://127.0.0.1:${port}/health`, {
      redirect: "manual",
      signal: AbortSignal.timeout(ANSWER_TIMEOUT_MS),
    });
    text = await answer.text();
  } catch (error) {
    return isConnectionRefused(error) ? { type: "free" } : unknown(errorMessage(error));
  }
  if (!answer.ok) return unknown(`HTTP ${answer.status}`);
  let body: unknown;
  try {
    body = JSON.parse(text);
  } catch (error) {
    return unknown(`non-JSON /health body: ${errorMessage(error)}`);
  }
  if (!isRecord(body) || typeof body.startedAt !== "string") {
    return unknown("missing startedAt in /health response");
  }
  return { type: "owner", startedAt: body.startedAt };
}

/** Nothing listens there. The HQ's clients say so in an error of their own, around that of `fetch`. */
export const isConnectionRefused = (error: unknown): boolean =>
  withCauses(error).some((one) => errorCode(one) === "ECONNREFUSED");

/** No answer at all counts as free. */
export function defaultChannelPortFree(port: number): Promise<boolean> {
  return new Promise((resolve) => {
    const socket = connect({ host: "127.0.0.1", port, timeout: ANSWER_TIMEOUT_MS });
    const end = (isFree: boolean) => {
      socket.destroy();
      resolve(isFree);
    };
    socket.once("connect", () => end(false));
    socket.once("error", () => end(true));
    // This process may have been held up itself, and the connection stand already.
    socket.once("timeout", () => setImmediate(end, true));
  });
}
