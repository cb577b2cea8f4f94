/*
 * Maps addresses of the app's private scheme to files in the page folder and serves them. A
 * request passes the origin check, decoding and the folder check in resolveRendererFile; just a
 * status of 200 leads to a file being fetched, and HTML files get the content policy on their way
 * out.
 */
import { isAbsolute, relative, resolve, sep } from "node:path";
import { pathToFileURL } from "node:url";
import type { Protocol } from "electron";
import type { RendererChannel } from "../../shared/renderer-channel.ts";
import { originOf } from "./origin.ts";

export type ResolvedPage =
  { readonly status: 200; readonly path: string } | { readonly status: 400 | 403 | 404 };

/**
 * Tests the last segment only, since no slash may follow the dot: "/a.css" matches,
 * "/release.notes/readme" doesn't.
 */
const FILE_NAME_WITH_EXTENSION = /\.[^/]+$/;

/** The file behind an address of the private scheme; a path without a file name is a page's route. */
export function resolveRendererFile(pageFolder: string, url: string, origin: string): ResolvedPage {
  if (originOf(url) !== origin) return { status: 404 };
  const { pathname } = new URL(url);
  const path = decodePath(pathname);
  // A zero character can't be part of a file path, so it is refused before the path functions see
  // it.
  if (path === undefined || path.includes("\0")) return { status: 400 };
  // The leading dot makes the path relative; without it, resolve would take "/a.css" as absolute
  // and drop the page folder.
  const file = resolve(pageFolder, `.${path}`);
  const inside = relative(pageFolder, file);
  // A name such as "..a" inside the folder passes, because only ".." as a whole segment leads out.
  // On Windows, relative gives an absolute path when the file is on another drive.
  if (inside === ".." || inside.startsWith(`..${sep}`) || isAbsolute(inside)) {
    return { status: 403 };
  }
  return {
    status: 200,
    path: FILE_NAME_WITH_EXTENSION.test(pathname) ? file : resolve(pageFolder, "index.html"),
  };
}

function decodePath(path: string): string | undefined {
  // decodeURIComponent throws on a malformed escape such as "%ZZ"; undefined lets the caller
  // answer 400.
  try {
    return decodeURIComponent(path);
  } catch {
    return undefined;
  }
}

/** Needed only when the account SDK, which does it otherwise, couldn't start. */
export function registerRendererScheme(
  protocol: Pick<Protocol, "registerSchemesAsPrivileged">,
  scheme: string,
): void {
  protocol.registerSchemesAsPrivileged([
    {
      scheme,
      privileges: {
        standard: true,
        secure: true,
        supportFetchAPI: true,
        corsEnabled: true,
        stream: true,
        codeCache: true,
      },
    },
  ]);
}

export function registerRendererProtocol(deps: {
  protocol: Pick<Protocol, "handle">;
  fetchFile: (url: string) => Promise<Response>;
  channel: RendererChannel;
  pageFolder: string;
  policy: string;
}): void {
  const plain = (status: number) => new Response(String(status), { status });

  deps.protocol.handle(deps.channel.scheme, async (request) => {
    const page = resolveRendererFile(deps.pageFolder, request.url, deps.channel.origin);
    if (page.status !== 200) return plain(page.status);
    // A failed read becomes undefined and then 404, so the handler itself doesn't reject.
    const file = await deps.fetchFile(pathToFileURL(page.path).href).catch(() => undefined);
    if (!file) return plain(404);
    if (!page.path.endsWith(".html")) return file;
    // The copy keeps the file's other headers, while set replaces a policy that was already there.
    const headers = new Headers(file.headers);
    headers.set("Content-Security-Policy", deps.policy);
    return new Response(file.body, {
      status: file.status,
      statusText: file.statusText,
      headers,
    });
  });
}
