import { randomUUID } from "node:crypto";
import type { Subagents } from "../agent/subagents.ts";
import { Failure } from "../failure.ts";
import type { Routes } from "../http/routes.ts";
import { text } from "./fields.ts";

const MAX_REQUEST_ID = 256;

export function subagentRoutes(subagents: Subagents): Routes {
  return {
    "GET /conversations/:id/subagents": ({ params: [id = ""] }) => ({
      subagents: subagents.list(id),
    }),
    "POST /subagents/:id/stop": ({ params: [id = ""] }) => {
      subagents.stop(id);
      return { ok: true };
    },
    "POST /subagents/:id/resume": ({ params: [id = ""], body }) => {
      const requestId = "requestId" in body ? text(body, "requestId") : randomUUID();
      if (requestId.length > MAX_REQUEST_ID) {
        throw new Failure("too_long", "The request id is too long.");
      }
      subagents.resume(id, text(body, "message"), requestId);
      return { ok: true };
    },
  };
}
