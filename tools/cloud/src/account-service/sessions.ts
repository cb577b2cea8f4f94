import { json, type Routes, textField } from "../server.ts";
import { newId } from "../store.ts";
import type { Accounts } from "./accounts.ts";
import { environment } from "./environment.ts";
import { refuse } from "./refusals.ts";

export function sessionRoutes(accounts: Accounts): Routes {
  const { resources, tokens, now, findUser, sessionOf, withClient, forClient } = accounts;

  return {
    "GET /v1/environment": () => json(environment),
    "GET /v1/client": forClient((client) => resources.client(client)),

    "GET /v1/me": forClient((client, request) => {
      const session = sessionOf(client, request.url.searchParams.get("_clerk_session_id"));
      return { ...resources.session(session).user };
    }),

    "POST /v1/client/sessions/:id/touch": forClient((client, request) => {
      const session = sessionOf(client, request.params.id);
      if ("active_organization_id" in request.fields) {
        const wanted = textField(request, "active_organization_id");
        const isMember = findUser(session.userId)?.organizations.some(({ id }) => id === wanted);
        session.organizationId = isMember ? wanted : null;
      }
      return resources.session(session);
    }),

    "POST /v1/client/sessions/:id/tokens": withClient((client, request) =>
      json({ object: "token", jwt: tokens.issue(sessionOf(client, request.params.id)) }),
    ),

    "POST /v1/client/sessions/:id/remove": forClient((client, request) => {
      const session = sessionOf(client, request.params.id);
      client.sessions = client.sessions.filter((kept) => kept !== session);
      return { ...resources.session(session), status: "removed" };
    }),

    "DELETE /v1/client/sessions": forClient((client) => {
      client.sessions = [];
      return resources.client(client);
    }),

    "POST /v1/organizations": forClient((client, request) => {
      const session = sessionOf(client, request.url.searchParams.get("_clerk_session_id"));
      const name = textField(request, "name");
      if (name === null) throw refuse("form_param_missing", "Enter a name.");
      const organization = { id: newId("org"), name, createdAt: now() };
      findUser(session.userId)?.organizations.push(organization);
      return resources.organization(organization);
    }),
  };
}
