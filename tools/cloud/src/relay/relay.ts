import { once } from "node:events";
import { createServer, request as forward, type IncomingMessage } from "node:http";
import { type AddressInfo, connect } from "node:net";
import { type Duplex, pipeline } from "node:stream";
import { RELAY_CREDENTIAL_HEADER } from "@orvanta/desktop/shared/hq.ts";
import { sameSecret } from "../../../../apps/hq/src/http/requests.ts";

const LOOPBACK = "127.0.0.1";
const UNAUTHORIZED = { status: 401, code: "unauthorized", error: "Wrong relay credential." };
const OFFLINE = { status: 502, code: "gateway_offline", error: "This HQ is not connected." };

export interface Relay {
  /** An HQ is reached under its id as a sub-domain of this address. */
  readonly url: string;
  close(): Promise<void>;
}

/** Passes requests and sockets that carry its credential on to HQs on this computer. */
export async function startRelay(options: {
  /** 0 picks a free one. */
  readonly port: number;
  readonly credential: string;
  /** The management port of an HQ; none while it doesn't run. */
  readonly portOf: (gatewayId: string) => number | undefined;
}): Promise<Relay> {
  const route = ({ headers }: IncomingMessage) => {
    const credential = String(headers[RELAY_CREDENTIAL_HEADER] ?? "");
    if (!sameSecret(credential, options.credential)) return UNAUTHORIZED;
    return options.portOf(headers.host?.split(".")[0] ?? "") ?? OFFLINE;
  };

  const server = createServer((request, response) => {
    const refuse = ({ status, ...record }: typeof OFFLINE) =>
      response
        .writeHead(status, { "content-type": "application/json" })
        .end(JSON.stringify({ ...record, retryable: status >= 500 }));
    const port = route(request);
    if (typeof port !== "number") return refuse(port);

    const { method, url: path } = request;
    const headers = headersForHq(request);
    const passed = forward({ host: LOOPBACK, port, method, path, headers }, (answer) => {
      // The event stream may stay silent for a long time after its headers.
      response.writeHead(answer.statusCode ?? OFFLINE.status, answer.headers).flushHeaders();
      pipeline(answer, response, ignore);
    });
    passed.on("error", () => (response.headersSent ? response.destroy() : refuse(OFFLINE)));
    response.on("close", () => passed.destroy());
    return request.pipe(passed);
  });

  const sockets = new Set<Duplex>();
  server.on("upgrade", (request, client, head) => {
    sockets.add(client);
    client.on("close", () => sockets.delete(client)).on("error", ignore);
    const port = route(request);
    if (typeof port !== "number") return client.end(`HTTP/1.1 ${port.status} ${port.code}\r\n\r\n`);

    const hq = connect(port, LOOPBACK);
    const lines = Object.entries(headersForHq(request)).map(([name, value]) => `${name}: ${value}`);
    hq.write([`GET ${request.url} HTTP/1.1`, ...lines, "", ""].join("\r\n"));
    hq.write(head);
    pipeline(client, hq, ignore);
    return pipeline(hq, client, ignore);
  });

  await once(server.listen(options.port, LOOPBACK), "listening");
  return {
    url: `ws://relay.localhost:${(server.address() as AddressInfo).port}`,
    close: () =>
      new Promise((resolve) => {
        server.close(() => resolve());
        server.closeAllConnections();
        for (const socket of sockets) socket.destroy();
      }),
  };
}

function headersForHq({ headers }: IncomingMessage) {
  const { [RELAY_CREDENTIAL_HEADER]: _credential, ...rest } = headers;
  return rest;
}

const ignore = () => undefined;
