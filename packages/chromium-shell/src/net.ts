import { createReadStream } from "node:fs";
import { stat } from "node:fs/promises";
import type { ClientRequest } from "node:http";
import type { RequestOptions } from "node:https";
import { extname } from "node:path";
import { Readable } from "node:stream";
import { fileURLToPath } from "node:url";
import type { Net } from "electron";
import { isPrivateScheme } from "./private-schemes.ts";
import { answerPrivateRequest } from "./protocol.ts";

const CONTENT_TYPES: Record<string, string> = {
  ".css": "text/css",
  ".gif": "image/gif",
  ".html": "text/html",
  ".ico": "image/x-icon",
  ".jpg": "image/jpeg",
  ".js": "text/javascript",
  ".json": "application/json",
  ".mjs": "text/javascript",
  ".mp3": "audio/mpeg",
  ".png": "image/png",
  ".svg": "image/svg+xml",
  ".txt": "text/plain",
  ".wasm": "application/wasm",
  ".webp": "image/webp",
  ".woff2": "font/woff2",
};

const requests = new Set<ClientRequest>();

export const net = {
  /** Node's request has the events that callers wait for; only a redirect comes as a plain response. */
  request(options: RequestOptions) {
    // An import would load all of Node's fetch with it, before the first window.
    const request = process
      .getBuiltinModule(options.protocol === "http:" ? "node:http" : "node:https")
      .request(options);
    requests.add(request);
    return request.once("close", () => requests.delete(request));
  },
  async fetch(input: string | URL | Request, init?: RequestInit): Promise<Response> {
    const request = new Request(input, init);
    const scheme = new URL(request.url).protocol.slice(0, -1);
    if (scheme === "file") return fetchFile(fileURLToPath(request.url));
    return isPrivateScheme(scheme) ? answerPrivateRequest(request) : fetch(request);
  },
} satisfies Partial<Record<keyof Net, unknown>>;

export async function closeAllConnections(): Promise<void> {
  for (const request of requests) request.destroy(new Error("net::ERR_ABORTED"));
}

async function fetchFile(path: string) {
  const file = await stat(path).catch(() => null);
  if (!file?.isFile()) throw new Error("net::ERR_FILE_NOT_FOUND");
  const headers = {
    "Content-Type": CONTENT_TYPES[extname(path).toLowerCase()] ?? "application/octet-stream",
  };
  return new Response(Readable.toWeb(createReadStream(path)) as ReadableStream, { headers });
}
