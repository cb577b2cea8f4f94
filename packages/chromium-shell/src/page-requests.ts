import type { Protocol } from "devtools-protocol";
import type { PageTarget } from "./chromium/pages.ts";
import type { DocumentRequest } from "./page-navigation.ts";
import { fromChromiumUrl, privateUrlPatterns } from "./private-schemes.ts";
import { answerPrivateRequest } from "./protocol.ts";
import { headersReceived } from "./session.ts";

type Paused = Protocol.Fetch.RequestPausedEvent;
type Headers = Protocol.Fetch.HeaderEntry[];

/**
 * Stands between the page and the network: answers the application's private schemes, lets the
 * application refuse a document before it is asked for, and offers it each document's headers.
 */
export function interceptRequests(
  { targetId, session: page }: PageTarget,
  allow: (document: DocumentRequest) => boolean,
) {
  const offerHeaders = async (paused: Paused, headers: Headers) => {
    if (paused.resourceType !== "Document") return headers;
    const changed = await headersReceived({
      url: fromChromiumUrl(paused.request.url),
      resourceType: paused.frameId === targetId ? "mainFrame" : "subFrame",
      responseHeaders: groupHeaders(headers),
    });
    return Object.entries(changed).flatMap(([name, values]) =>
      values.map((value) => ({ name, value })),
    );
  };

  const answerPrivately = async (paused: Paused, url: string) => {
    const { method, headers, postData } = paused.request;
    const response = await answerPrivateRequest(
      new Request(url, { method, headers, body: postData }),
    );
    const parts = [Buffer.from(await response.arrayBuffer())];
    // Stack traces then name a script by the application's own address, as they do in Electron.
    if (paused.resourceType === "Script") parts.push(Buffer.from(`\n//# sourceURL=${url}`));
    const body = Buffer.concat(parts);
    const responseHeaders = Array.from(response.headers, ([name, value]) => ({
      name,
      value: name === "content-length" ? `${body.length}` : value,
    }));
    await page.send("Fetch.fulfillRequest", {
      requestId: paused.requestId,
      responseCode: response.status,
      responsePhrase: response.statusText || undefined,
      responseHeaders: await offerHeaders(paused, responseHeaders),
      body: body.toString("base64"),
    });
  };

  const answer = async (paused: Paused) => {
    const { requestId, frameId, request, responseStatusCode, responseHeaders = [] } = paused;
    if (responseStatusCode !== undefined) {
      return page.send("Fetch.continueResponse", {
        requestId,
        responseCode: responseStatusCode,
        responseHeaders: await offerHeaders(paused, responseHeaders),
      });
    }
    if (paused.responseErrorReason) return page.send("Fetch.continueRequest", { requestId });

    const url = fromChromiumUrl(request.url);
    const redirected = paused.redirectedRequestId !== undefined;
    if (paused.resourceType === "Document" && !allow({ url, frameId, redirected })) {
      return page.send("Fetch.failRequest", { requestId, errorReason: "Aborted" });
    }
    if (url === request.url) return page.send("Fetch.continueRequest", { requestId });
    return answerPrivately(paused, url);
  };

  page.on("Fetch.requestPaused", (paused) => {
    const fail = () =>
      page.send("Fetch.failRequest", { requestId: paused.requestId, errorReason: "Failed" });
    // The second failure means that the page has gone.
    answer(paused)
      .catch(fail)
      .catch(() => {});
  });

  return page.send("Fetch.enable", {
    patterns: [
      ...privateUrlPatterns().map((urlPattern) => ({ urlPattern })),
      { urlPattern: "*", resourceType: "Document" },
      { urlPattern: "*", resourceType: "Document", requestStage: "Response" },
    ],
  });
}

function groupHeaders(headers: Headers) {
  const groups: Record<string, string[]> = {};
  for (const { name, value } of headers) groups[name] = [...(groups[name] ?? []), value];
  return groups;
}
