import { randomBytes, randomInt } from "node:crypto";
import {
  type Answer,
  type CloudRequest,
  type Handler,
  json,
  Refusal,
  textField,
} from "../server.ts";
import type { SessionTokens } from "../session-token.ts";
import {
  type Client,
  newId,
  type Session,
  type Store,
  type User,
  type Verification,
} from "../store.ts";
import { refuse } from "./refusals.ts";
import { createResources } from "./resources.ts";

const codeLifetimeMs = 10 * 60_000;
/** So that nobody finds a code by trying. */
const mostWrongCodes = 5;

export interface AccountsDeps {
  readonly store: Store;
  readonly tokens: SessionTokens;
  readonly now: () => number;
  readonly onMail: (email: string, code: string) => void;
}

export type Accounts = ReturnType<typeof createAccounts>;

/** What every route of the account service builds on: users, their clients, sessions and codes. */
export function createAccounts({ store: { state }, tokens, now, onMail }: AccountsDeps) {
  const findUser = (id: string) => state.users.find((user) => user.id === id);
  const findUserByEmail = (email: string) =>
    state.users.find((user) => user.email.toLowerCase() === email.toLowerCase());
  const resources = createResources(findUser, tokens, now);

  /** An unknown client gets a new token with its first answer and sends it from then on. */
  const withClient =
    (work: (client: Client, request: CloudRequest) => Answer): Handler =>
    (request) => {
      const token = request.headers.authorization?.replace(/^Bearer /, "");
      const known = state.clients.find((client) => client.token === token);
      const client = known ?? addClient();
      const answer = answerOrRefusal(() => work(client, request));
      return known
        ? answer
        : { ...answer, headers: { ...answer.headers, authorization: client.token } };
    };

  /** Answers with a resource and with the client as it is after the work. */
  const forClient = (work: (client: Client, request: CloudRequest) => object): Handler =>
    withClient((client, request) =>
      json({ response: work(client, request), client: resources.client(client) }),
    );

  const addClient = (): Client => {
    const client: Client = {
      id: newId("client"),
      token: randomBytes(32).toString("hex"),
      createdAt: now(),
      sessions: [],
      signIn: null,
      signUp: null,
    };
    state.clients.push(client);
    return client;
  };

  const addUser = (email: string): User => {
    const user = {
      id: newId("user"),
      email,
      createdAt: now(),
      organizations: [],
      usageData: true,
    };
    state.users.push(user);
    return user;
  };

  const openSession = (client: Client, user: User): Session => {
    const session = { id: newId("sess"), userId: user.id, createdAt: now(), organizationId: null };
    client.sessions = [session];
    return session;
  };

  const sessionOf = (client: Client, id: string | null | undefined): Session => {
    const session = client.sessions.find((candidate) => candidate.id === id);
    if (!session) throw refuse("authentication_invalid", "Signed out", 401);
    return session;
  };

  const mailCode = (email: string): Verification => {
    const code = randomInt(1_000_000).toString().padStart(6, "0");
    state.mails = [{ email, code, sentAt: now() }, ...state.mails].slice(0, 20);
    onMail(email, code);
    const expiresAt = now() + codeLifetimeMs;
    return { strategy: "email_code", status: "unverified", expiresAt, code };
  };

  const checkCode = (verification: Verification | null, request: CloudRequest): Verification => {
    if (!verification?.code) throw refuse("verification_missing", "No code was sent.");
    if (verification.expiresAt <= now()) {
      throw refuse("verification_expired", "This code has expired. Send a new one.");
    }
    const { wrongCodes = 0 } = verification;
    if (wrongCodes >= mostWrongCodes) {
      throw refuse("verification_failed", "Too many wrong codes. Send a new one.");
    }
    if (verification.code !== textField(request, "code")) {
      verification.wrongCodes = wrongCodes + 1;
      throw refuse("form_code_incorrect", "Incorrect code");
    }
    return verification;
  };

  return {
    resources,
    tokens,
    now,
    findUser,
    findUserByEmail,
    withClient,
    forClient,
    addUser,
    openSession,
    sessionOf,
    mailCode,
    checkCode,
  };
}

function answerOrRefusal(work: () => Answer): Answer {
  try {
    return work();
  } catch (error) {
    if (error instanceof Refusal) return error.answer;
    throw error;
  }
}
