import { MOBILE_EFFORTS } from "@orvanta/desktop/shared/conversations.ts";
import type { Conversations } from "../chat/conversations.ts";
import { invalid } from "../failure.ts";
import type { Call, Routes } from "../http/routes.ts";
import { type Body, limitOf, oneOf, text } from "./fields.ts";

export function conversationRoutes(conversations: Conversations): Routes {
  return {
    "GET /conversations": ({ query }) =>
      conversations.list({
        agentId: query.get("agentId"),
        limit: limitOf(query, 50),
        cursor: query.get("cursor"),
      }),
    "POST /conversations": ({ body }) =>
      conversations.create(text(body, "agentId"), text(body, "requestId")),
    "GET /conversations/:id": ({ params: [id] }) => conversations.get(id),
    "PATCH /conversations/:id": (call) => {
      const [id] = call.params;
      return conversations.patch(id, revisionOf(call), changeOf(call.body));
    },
    "DELETE /conversations/:id": (call) => {
      const [id] = call.params;
      return conversations.remove(id, revisionOf(call));
    },
    "POST /conversations/:id/archive": ({ params: [id] }) => conversations.archive(id),
    "POST /conversations/:id/restore": ({ params: [id] }) => conversations.restore(id),
    "GET /conversations/:id/bootstrap": ({ params: [id] }) => conversations.bootstrap(id),
    "GET /conversations/:id/messages": ({ params: [id], query }) =>
      conversations.messages(id, { limit: limitOf(query, 100), before: query.get("before") }),
  };
}

function revisionOf({ headers }: Call): number {
  const [, revision] = /^"(\d+)"$/.exec(headers["if-match"] ?? "") ?? [];
  if (revision === undefined) throw invalid("If-Match is required.");
  return Number(revision);
}

function changeOf(body: Body) {
  if ("title" in body) return { title: text(body, "title") };
  return { effort: body.effort === null ? null : oneOf(body, "effort", MOBILE_EFFORTS) };
}
