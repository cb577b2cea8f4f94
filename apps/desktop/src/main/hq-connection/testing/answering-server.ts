/*
 * Runs a small HTTP server on loopback whose replies come from a function the test supplies. Each
 * request is read whole, recorded and handed to that function, and its result decides between a
 * reply, a broken connection and silence.
 */
import { once } from "node:events";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";

export interface SeenRequest {
  readonly line: string;
  readonly headers: Readonly<Record<string, string | string[] | undefined>>;
  readonly body: unknown;
}

export interface Answer {
  /** Breaks the connection in place of answering. */
  readonly isLost?: boolean;
  readonly status?: number;
  readonly body?: unknown;
  readonly type?: string;
  readonly location?: string;
}

export type AnsweringServer = Awaited<ReturnType<typeof startAnsweringServer>>;

/** An HQ's management interface in which a function answers; no answer means silence. */
export async function startAnsweringServer(
  answer: (request: SeenRequest) => Answer | undefined | Promise<Answer | undefined>,
) {
  const requests: SeenRequest[] = [];
  const server = createServer(async (incoming, outgoing) => {
    const text = (await incoming.toArray()).join("");
    const request: SeenRequest = {
      line: `${incoming.method} ${incoming.url}`,
      headers: incoming.headers,
      body: text === "" ? undefined : JSON.parse(text),
    };
    // Recorded before the answer is asked for, so requests that are left in silence or cut off are
    // listed too.
    requests.push(request);
    const given = await answer(request);
    if (!given) return;
    if (given.isLost) {
      incoming.socket.destroy();
      return;
    }
    // Defaults fill whatever is left out: an answer of `{}` goes out as status 200 with the JSON
    // body `{}`.
    const { status = 200, body = {}, type = "application/json", location } = given;
    outgoing.writeHead(status, { "content-type": type, ...(location && { location }) });
    // A string goes out as it stands, which allows bodies that aren't JSON.
    outgoing.end(typeof body === "string" ? body : JSON.stringify(body));
  });
  server.listen(0, "127.0.0.1");
  await once(server, "listening");
  const { port } = server.address() as AddressInfo;
  return {
    url: `http://127.0.0.1:${port}`,
    port,
    requests,
    /** "METHOD /path" of every request so far. */
    lines: () => requests.map(({ line }) => line),
    close() {
      server.close();
      // `close` only stops new connections; those still waiting for an answer would otherwise keep
      // the server open.
      server.closeAllConnections();
    },
  };
}
