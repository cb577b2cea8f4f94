import { resolve } from "node:path";
import { pathToFileURL } from "node:url";
import { expect, test } from "vitest";
import { resolveRendererChannel } from "../../shared/renderer-channel.ts";
import { registerRendererProtocol, resolveRendererFile } from "./page-scheme.ts";

const { origin } = resolveRendererChannel();
const pageFolder = resolve("/app/renderer");

test.each([
  ["/", "index.html"],
  ["/settings/agents?tab=1#x", "index.html"],
  ["/release.notes/readme", "index.html"],
  ["/assets/logo%20small.png", "assets/logo small.png"],
  ["/..%2f..%2fetc/passwd.txt", 403],
  ["/%ZZ", 400],
  ["/%00.png", 400],
])("the private scheme answers %s with %s", (path, answer) => {
  // For "/..%2f..%2fetc/passwd.txt" the encoded slashes survive URL parsing and only decoding
  // makes them climb, from /app/renderer to /etc/passwd.txt, hence 403. "/release.notes/readme"
  // has its dot in a folder's name, so it counts as a route.
  const page = resolveRendererFile(pageFolder, origin + path, origin);
  const expected = typeof answer === "string" ? resolve(pageFolder, answer) : answer;
  expect(page.status === 200 ? page.path : page.status).toBe(expected);
});

test("another host or scheme is not served", () => {
  for (const url of ["orvanta://other/index.html", "https://renderer/index.html", "nonsense"]) {
    expect(resolveRendererFile(pageFolder, url, origin)).toEqual({ status: 404 });
  }
});

test("a page document carries the policy and nothing else does", async () => {
  const handlers = new Map<string, (request: Request) => Promise<Response>>();
  registerRendererProtocol({
    protocol: { handle: (scheme, handler) => void handlers.set(scheme, async (r) => handler(r)) },
    // The body repeats the requested file URL, which shows which file was chosen, and the old
    // policy shows whether the header was replaced.
    fetchFile: async (url) => {
      if (url.endsWith("/gone.css")) throw new Error("no such file");
      return new Response(url, { headers: { "content-security-policy": "old" } });
    },
    channel: resolveRendererChannel(),
    pageFolder,
    policy: "default-src 'self'",
  });
  const ask = async (path: string) => {
    // The handler reads nothing but the url, so a bare object will do as the request.
    const answer = await handlers.get("orvanta")?.({ url: origin + path } as Request);
    return [answer?.status, answer?.headers.get("Content-Security-Policy"), await answer?.text()];
  };
  expect(await ask("/companion.html")).toEqual([
    200,
    "default-src 'self'",
    `${pathToFileURL(pageFolder)}/companion.html`,
  ]);
  expect(await ask("/a.css")).toEqual([200, "old", `${pathToFileURL(pageFolder)}/a.css`]);
  expect(await ask("/gone.css")).toEqual([404, null, "404"]);
});
