import { createServer, type IncomingMessage, type Server, type ServerResponse } from "node:http";
import { MOBILE_CLIENT_CAPABILITIES_HEADER } from "@orvanta/desktop/shared/capabilities.ts";
import { isRecord } from "@orvanta/desktop/shared/records.ts";
import { asFailure, Failure, found, invalid } from "../failure.ts";
import { asNew, asPromised, isPlain, takeTime } from "../trials/plain.ts";
import type { RequestLog } from "../trials/request-log.ts";
import type { HttpFault, Trials } from "../trials/trial-file.ts";
import { addressOf, readJson, sameSecret } from "./requests.ts";
import { createRouter, type Routes, SIGN_IN_PAGES } from "./routes.ts";

const MAX_BODY_BYTES = 64 * 1024 * 1024;

interface Answer {
  readonly status: number;
  readonly body: unknown;
  readonly contentType?: string;
}

export function createManagementServer(dependencies: {
  readonly token: string;
  readonly routes: Routes;
  readonly trials: Trials;
  readonly requests: RequestLog;
}): Server {
  const { token, routes, trials, requests } = dependencies;
  const match = createRouter(routes);

  const handle = async (request: IncomingMessage, url: URL, asked: unknown): Promise<Answer> => {
    // Others must be able to ask whose HQ answers before they show it a bearer.
    const isOpen = url.pathname === "/health" || url.pathname.startsWith(SIGN_IN_PAGES);
    if (!isOpen && !sameSecret(bearerOf(request), token)) {
      throw new Failure("unauthorized", "The management token is missing or wrong.");
    }
    const route = found(match(request.method ?? "GET", url.pathname), "This route");
    if (asked instanceof Error) throw asked;
    const { params, handle } = route;
    const { headers } = request;
    if (isPlain(trials) && request.method !== "GET") await takeTime();
    const isNews = isPlain(trials) && !url.pathname.endsWith("/resume");
    const body = isRecord(asked) ? (isNews ? asNew(asked) : asked) : {};
    const list = Array.isArray(asked) ? asked : null;
    const answer = await handle({ params, query: url.searchParams, headers, body, list });
    if (!isPlain(trials)) return { status: 200, body: answer ?? {} };
    return answer === undefined
      ? { status: 204, body: "" }
      : { status: 200, body: asPromised(answer) };
  };

  return createServer(async (request, response) => {
    const method = request.method ?? "GET";
    const url = addressOf(request);
    const asked = await readBody(request).catch((error: unknown) => error);
    // Only now: one that holds until the file is changed must not miss that.
    const fault = trials.takeHttp(method, url.pathname);
    const note = (status: number | "broken off") =>
      requests.http({
        method,
        // The rest of a sign-in page's path is its secret.
        path: url.pathname.startsWith(SIGN_IN_PAGES) ? SIGN_IN_PAGES : url.pathname + url.search,
        status,
        capabilities: request.headers[MOBILE_CLIENT_CAPABILITIES_HEADER.toLowerCase()],
        ifMatch: request.headers["if-match"],
        body: asked instanceof Error ? undefined : asked,
      });
    if (fault) await trials.wait(fault);
    if (fault?.loseAnswer) await handle(request, url, asked).catch(refusal);
    if (fault?.drop || fault?.loseAnswer) {
      note("broken off");
      return void request.socket.destroy();
    }

    const answer =
      fault?.status === undefined
        ? await handle(request, url, asked).catch(refusal)
        : faultyAnswer(fault, fault.status);
    note(answer.status);
    if (typeof answer.body === "function") answer.body(response);
    else send(response, fault?.change ? changed(answer, fault.change) : answer);
  });
}

function refusal(error: unknown): Answer {
  if (!(error instanceof Failure)) console.error("[http]", error);
  const { status, record } = asFailure(error);
  return { status, body: record };
}

function faultyAnswer({ body, contentType }: HttpFault, status: number): Answer {
  const record = { code: "unavailable", error: "The HQ was told to refuse this.", retryable: true };
  return { status, body: body ?? record, contentType };
}

const changed = (answer: Answer, change: NonNullable<HttpFault["change"]>): Answer =>
  isRecord(answer.body) ? { ...answer, body: { ...answer.body, ...change } } : answer;

function send(response: ServerResponse, answer: Answer): void {
  const { status, body, contentType = "application/json" } = answer;
  const text = typeof body === "string" ? body : JSON.stringify(body);
  response.writeHead(status, { "content-type": contentType }).end(text);
}

const bearerOf = (request: IncomingMessage): string =>
  /^Bearer (.*)$/i.exec(request.headers.authorization ?? "")?.[1] ?? "";

async function readBody(request: IncomingMessage): Promise<unknown> {
  const chunks: Buffer[] = [];
  let size = 0;
  for await (const chunk of request) {
    size += chunk.length;
    if (size > MAX_BODY_BYTES) throw new Failure("too_large", "The request is too large.");
    chunks.push(chunk);
  }
  if (size === 0) return {};
  const body = readJson(Buffer.concat(chunks).toString());
  if (isRecord(body) || Array.isArray(body)) return body;
  throw invalid("The request needs a JSON object or list.");
}
