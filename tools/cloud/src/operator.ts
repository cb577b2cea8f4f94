import {
  type CloudRequest,
  type Handler,
  json,
  type Refusal,
  type Routes,
  refuse,
  textField,
} from "./server.ts";
import { newId, type Store, type User } from "./store.ts";
import { allWell, type Switches } from "./switches.ts";

export interface OperatorDeps {
  readonly store: Store;
  readonly switches: Switches;
  readonly now: () => number;
  readonly onSwitched: () => void;
}

/**
 * What people and tests do here by hand: read the mailed code, answer for the trusted phone, take
 * a service down. The page at the root uses the same routes.
 */
export function operatorRoutes({
  store: { state },
  switches,
  now,
  onSwitched,
}: OperatorDeps): Routes {
  const emailOf = (userId: string) => state.users.find(({ id }) => id === userId)?.email;

  const userOf = (request: CloudRequest): User => {
    const email = textField(request, "email");
    const user = state.users.find((candidate) => candidate.email === email);
    if (!user) throw notFound();
    return user;
  };

  const overview: Handler = () =>
    json({
      switches,
      mails: state.mails,
      approvals: state.approvals
        .filter(({ decision, expiresAt }) => decision === "open" && expiresAt > now())
        .map((approval) => ({ ...approval, email: emailOf(approval.userId) })),
      accounts: state.users.map((user) => ({
        email: user.email,
        organizations: user.organizations,
        sessions: state.clients
          .flatMap(({ sessions }) => sessions)
          .filter(({ userId }) => userId === user.id),
        signers: state.signers.filter(({ userId }) => userId === user.id),
        gateways: state.gateways
          .filter(({ userId }) => userId === user.id)
          // Every account of this computer can read this, so it holds none of their keys.
          .map(({ dialToken: _dial, webChatToken: _chat, ...gateway }) => ({
            ...gateway,
            pairings: state.pairings
              .filter(({ gatewayId }) => gatewayId === gateway.id)
              .map(({ credential: _credential, ...pairing }) => pairing),
          })),
      })),
    });

  return {
    "GET /operator": overview,

    "GET /operator/code": ({ url }) => {
      const email = url.searchParams.get("email");
      const mail = state.mails.find((candidate) => email === null || candidate.email === email);
      if (!mail) throw notFound();
      return json(mail);
    },

    "POST /operator/approvals/:id": (request) => {
      const approval = state.approvals.find(({ id }) => id === request.params.id);
      const decision = textField(request, "decision");
      if (approval?.decision !== "open") throw notFound();
      if (decision !== "approved" && decision !== "declined") throw refuse(400, "invalid_request");
      approval.decision = decision;
      return json(approval);
    },

    "POST /operator/signers": (request) => {
      const label = textField(request, "label") ?? "Phone";
      const signer = {
        id: newId("signer"),
        userId: userOf(request).id,
        label,
        status: "active",
      } as const;
      state.signers.push(signer);
      return json(signer);
    },
    "DELETE /operator/signers/:id": (request) => {
      const signer = state.signers.find(({ id }) => id === request.params.id);
      if (!signer) throw notFound();
      signer.status = "revoked";
      return json(signer);
    },

    "DELETE /operator/sessions/:id": (request) => {
      for (const client of state.clients) {
        client.sessions = client.sessions.filter(({ id }) => id !== request.params.id);
      }
      return json({});
    },

    "PATCH /operator/switches": (request) => {
      for (const name of Object.keys(allWell) as (keyof Switches)[]) {
        const value = request.fields[name];
        if (typeof value === "boolean") switches[name] = value;
      }
      onSwitched();
      return json(switches);
    },
  };
}

function notFound(): Refusal {
  return refuse(404, "not_found");
}
