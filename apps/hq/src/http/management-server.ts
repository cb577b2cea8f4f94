import { createServer, type IncomingMessage, type Server, type ServerResponse } from "node:http";
import { isRecord } from "../../../desktop/src/shared/records.ts";
import { Failure, notFound } from "../failure.ts";
import type { EventStream } from "./event-stream.ts";
import { createRouter, type Routes } from "./routes.ts";
import { sameSecret } from "./same-secret.ts";

const MAX_BODY_BYTES = 64 * 1024 * 1024;

export function createManagementServer(dependencies: {
  readonly token: string;
  readonly routes: Routes;
  readonly events: EventStream;
}): Server {
  const { token, routes, events } = dependencies;
  const match = createRouter(routes);

  const answer = async (request: IncomingMessage, response: ServerResponse) => {
    const method = request.method ?? "GET";
    const url = new URL(request.url ?? "/", "http://hq");
    // Others must be able to ask whose HQ answers before they show it a bearer.
    if (url.pathname !== "/health" && !sameSecret(bearerOf(request), token)) {
      throw new Failure("unauthorized", "The management token is missing or wrong.");
    }
    if (method === "GET" && url.pathname === "/events") return events.open(response);
    const route = match(method, url.pathname);
    if (!route) throw notFound("This route");
    const body = await readBody(request);
    const { params, handle } = route;
    const result = await handle({
      params,
      query: url.searchParams,
      headers: request.headers,
      body,
    });
    send(response, 200, result ?? {});
  };

  return createServer((request, response) => {
    answer(request, response).catch((error: unknown) => {
      if (!(error instanceof Failure)) console.error("[http]", error);
      const failure =
        error instanceof Failure
          ? error
          : new Failure("unavailable", "The HQ could not do this now.", { status: 500 });
      send(response, failure.status, failure.record);
    });
  });
}

function send(response: ServerResponse, status: number, body: unknown): void {
  response.writeHead(status, { "content-type": "application/json" }).end(JSON.stringify(body));
}

const bearerOf = (request: IncomingMessage): string =>
  /^Bearer (.*)$/i.exec(request.headers.authorization ?? "")?.[1] ?? "";

async function readBody(request: IncomingMessage): Promise<Readonly<Record<string, unknown>>> {
  const chunks: Buffer[] = [];
  let size = 0;
  for await (const chunk of request) {
    size += chunk.length;
    if (size > MAX_BODY_BYTES) throw new Failure("too_large", "The request is too large.");
    chunks.push(chunk);
  }
  if (size === 0) return {};
  try {
    const body: unknown = JSON.parse(Buffer.concat(chunks).toString());
    if (isRecord(body)) return body;
  } catch {
    // Not JSON.
  }
  throw new Failure("validation_failed", "The request needs a JSON object.");
}
