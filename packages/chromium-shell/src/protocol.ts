import type { Protocol } from "electron";
import { registerSchemesAsPrivileged } from "./private-schemes.ts";

type Handler = Parameters<Protocol["handle"]>[1];

const handlers = new Map<string, Handler>();

export const protocol = {
  registerSchemesAsPrivileged,
  handle(scheme, handler) {
    if (handlers.has(scheme)) throw new Error(`Protocol ${scheme} is already handled`);
    handlers.set(scheme, handler);
  },
} satisfies Partial<Protocol>;

/** Asks the application's handler of a private scheme. */
export async function answerPrivateRequest(request: Request): Promise<Response> {
  const handler = handlers.get(new URL(request.url).protocol.slice(0, -1));
  return handler ? handler(request) : Response.error();
}
