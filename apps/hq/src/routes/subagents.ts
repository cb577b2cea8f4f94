import { randomUUID } from "node:crypto";
import { isUuid } from "@orvanta/desktop/shared/records.ts";
import type { Subagents } from "../agent/subagents.ts";
import { invalid } from "../failure.ts";
import type { Routes } from "../http/routes.ts";
import { text } from "./fields.ts";

export function subagentRoutes(subagents: Subagents): Routes {
  return {
    "GET /conversations/:id/subagents": ({ params: [id] }) => ({
      subagents: subagents.list(id),
    }),
    "POST /subagents/:id/stop": ({ params: [id] }) => {
      subagents.stop(id);
      return { ok: true };
    },
    "POST /subagents/:id/resume": ({ params: [id], body }) => {
      const { requestId = randomUUID() } = body;
      if (!isUuid(requestId)) throw invalid("The request id must be a UUID.");
      subagents.resume(id, text(body, "message"), requestId);
      return { ok: true };
    },
  };
}
