import { createServer, type IncomingHttpHeaders, type IncomingMessage } from "node:http";
import type { AddressInfo } from "node:net";

export interface CloudRequest {
  readonly url: URL;
  readonly headers: IncomingHttpHeaders;
  /** The path's named segments. */
  readonly params: Readonly<Record<string, string>>;
  /** The body's fields, whether it came as a form or as JSON. */
  readonly fields: Readonly<Record<string, unknown>>;
}

export interface Answer {
  readonly status: number;
  readonly headers: Readonly<Record<string, string>>;
  readonly body: string;
}

export type Handler = (request: CloudRequest) => Answer;

/** Handlers by "METHOD /path/:segment". */
export type Routes = Readonly<Record<string, Handler>>;

export class Refusal extends Error {
  readonly answer: Answer;
  constructor(answer: Answer) {
    super(`refused with HTTP ${answer.status}`);
    this.answer = answer;
  }
}

export function json(value: unknown, status = 200): Answer {
  return {
    status,
    headers: { "content-type": "application/json" },
    body: JSON.stringify(value),
  };
}

export function refuse(status: number, error: string): Refusal {
  return new Refusal(json({ error }, status));
}

export function text(contentType: string, body: string): Answer {
  return { status: 200, headers: { "content-type": `${contentType}; charset=utf-8` }, body };
}

export function redirect(location: string): Answer {
  return { status: 303, headers: { location }, body: "" };
}

export function textField(request: CloudRequest, name: string): string | null {
  const value = request.fields[name];
  return typeof value === "string" && value !== "" ? value : null;
}

export interface ServerOptions {
  readonly port: number;
  readonly routes: Routes;
  /** A silent server takes requests to these paths and never answers them. */
  readonly isSilent: (path: string) => boolean;
  readonly isUnreachable?: (path: string) => boolean;
  readonly afterRequest: () => void;
}

export interface RunningServer {
  readonly url: string;
  /** Drops the requests that silence left waiting, so that their callers try again. */
  dropHeldRequests(): void;
  close(): Promise<void>;
}

export async function serve(options: ServerOptions): Promise<RunningServer> {
  const routes = Object.entries(options.routes).map(([name, handler]) => compile(name, handler));
  const held = new Set<IncomingMessage>();

  const server = createServer(async (request, response) => {
    const url = URL.parse(`http://127.0.0.1${request.url}`);
    if (!url || !isOwnName(request.headers.host)) {
      response.writeHead(400).end();
      return;
    }
    if (options.isUnreachable?.(url.pathname)) {
      request.socket.destroy();
      return;
    }
    if (options.isSilent(url.pathname)) {
      held.add(request);
      request.socket.once("close", () => held.delete(request));
      return;
    }
    const answer = await answerTo(request, url, routes);
    options.afterRequest();
    response.writeHead(answer.status, { ...crossOriginHeaders(request, url), ...answer.headers });
    response.end(answer.body);
  });

  await new Promise<void>((resolve, reject) => {
    server.once("error", (error: NodeJS.ErrnoException) => {
      reject(error.code === "EADDRINUSE" ? new Error(portTaken(options.port)) : error);
    });
    server.listen(options.port, "127.0.0.1", resolve);
  });
  const { port } = server.address() as AddressInfo;

  return {
    url: `http://127.0.0.1:${port}`,
    dropHeldRequests: () => {
      for (const request of held) request.socket.destroy();
    },
    close: () =>
      new Promise((resolve) => {
        server.close(() => resolve());
        server.closeAllConnections();
      }),
  };
}

/** A page on the web may give its own name this computer's address, and would then read along. */
const isOwnName = (host = "") => /^(?:127\.0\.0\.1|localhost)(?::\d+)?$/i.test(host);

/** What comes with a request could otherwise work the terminal that it is printed in. */
export const printable = (text: string) => text.replace(/\p{C}/gu, "");

const portTaken = (port: number) =>
  `Another program uses port ${port}. End it, or choose other ports for the hosted services with ` +
  "CLOUD_ACCOUNT_PORT and CLOUD_CONTROL_PLANE_PORT.";

interface CompiledRoute {
  readonly method: string;
  readonly path: RegExp;
  readonly handler: Handler;
}

function compile(name: string, handler: Handler): CompiledRoute {
  const [method = "", path = ""] = name.split(" ");
  return { method, path: new RegExp(`^${path.replace(/:(\w+)/g, "(?<$1>[^/]+)")}$`), handler };
}

async function answerTo(
  request: IncomingMessage,
  url: URL,
  routes: readonly CompiledRoute[],
): Promise<Answer> {
  if (request.method === "OPTIONS") return { status: 204, headers: {}, body: "" };
  // The authentication SDK sends PATCH and DELETE as a POST that names them.
  const method = url.searchParams.get("_method") ?? request.method;
  try {
    const fields = await readFields(request);
    for (const route of routes) {
      const match = route.method === method ? route.path.exec(url.pathname) : null;
      if (!match) continue;
      const params = Object.fromEntries(
        Object.entries(match.groups ?? {}).map(([key, value]) => [key, decodeURIComponent(value)]),
      );
      return route.handler({ url, headers: request.headers, params, fields });
    }
    return json({ error: "not_found" }, 404);
  } catch (error) {
    if (error instanceof Refusal) return error.answer;
    if (error instanceof SyntaxError || error instanceof URIError) {
      return json({ error: "invalid_request" }, 400);
    }
    console.error(printable(`${method} ${url.pathname} failed:`), error);
    return json({ error: "internal" }, 500);
  }
}

async function readFields(request: IncomingMessage): Promise<Record<string, unknown>> {
  const chunks: Buffer[] = [];
  for await (const chunk of request) chunks.push(chunk);
  const body = Buffer.concat(chunks).toString("utf8");
  if (body === "") return {};
  if (request.headers["content-type"]?.startsWith("application/json") !== true) {
    return Object.fromEntries(new URLSearchParams(body));
  }
  const value: unknown = JSON.parse(body);
  return typeof value === "object" && value !== null ? { ...value } : {};
}

/** Only the services are open to the application's page; the operator's routes hand out codes. */
function crossOriginHeaders(request: IncomingMessage, url: URL): Record<string, string> {
  if (!url.pathname.startsWith("/v1/")) return {};
  return {
    "access-control-allow-origin": request.headers.origin ?? "*",
    "access-control-allow-headers": "authorization, content-type",
    "access-control-allow-methods": "GET, POST",
    "access-control-expose-headers": "authorization",
  };
}
