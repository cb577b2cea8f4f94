import type { ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import { quietDelay } from "../../lib/timers.ts";

export interface CallbackAnswer {
  readonly status: number;
  readonly body?: string;
  readonly html?: boolean;
}

const PORT_PAUSE_MS = 300;

/** Listens on this computer alone for the browser's return from a sign-in. Port 0 is a free one. */
export async function startCallbackServer(
  port: number,
  answerTo: (address: URL) => CallbackAnswer,
) {
  // At the top it would load all of Node's fetch before the first window.
  const { createServer } = await import("node:http");
  let lastAnswer: Promise<unknown> = Promise.resolve();
  const server = createServer((request, response) => {
    lastAnswer = new Promise((resolve) => response.once("close", resolve));
    const address = URL.parse(request.url ?? "", "http://localhost");
    send(response, address ? answerTo(address) : { status: 500, body: "Internal error" });
  });
  const listen = () =>
    new Promise<void>((resolve, reject) => {
      server.once("error", reject);
      server.listen(port, "127.0.0.1", resolve);
    });
  // The last sign-in's port stays taken for a moment when a program was started as it closed.
  await listen().catch(() => quietDelay(PORT_PAUSE_MS).then(listen));
  return {
    port: (server.address() as AddressInfo).port,
    /** Ends after the browser has got the last answer. */
    async close() {
      await lastAnswer;
      server.close();
      // A browser keeps connections ready that it never uses.
      server.closeAllConnections();
    },
  };
}

function send(response: ServerResponse, { status, body, html }: CallbackAnswer): void {
  const type = html ? { "Content-Type": "text/html; charset=utf-8" } : {};
  response.writeHead(status, { ...type, Connection: "close" }).end(body);
}

/** What the browser shows when it comes back: the rest happens in the application. */
export const signInResultPage = (title: string, line: string, heading = title): CallbackAnswer => ({
  status: 200,
  html: true,
  body: `<!doctype html>
<html lang="en">
  <head>
    <meta charset="utf-8" />
    <title>${title}</title>
    <style>
      body { display: grid; place-content: center; min-height: 100vh; margin: 0; font: 16px/1.5 system-ui, sans-serif; text-align: center; color: #ededf0; background: #0a0a0a; }
      h1 { margin: 0 0 8px; font-size: 22px; }
      p { margin: 0; color: #a6a6b0; }
      .good { color: #5fd38d; }
    </style>
  </head>
  <body>
    <h1>${heading}</h1>
    <p>${line}</p>
  </body>
</html>
`,
});
