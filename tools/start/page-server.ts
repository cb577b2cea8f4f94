import { createServer } from "vite";
import { page } from "../../apps/desktop/vite.config.ts";

/** Serves the pages from their sources; an open page takes in each change without starting anew. */
export async function startPageServer(): Promise<{ url: string; close(): Promise<void> }> {
  const server = await createServer({ ...page, server: { host: "127.0.0.1" } });
  await server.listen();
  const [url] = server.resolvedUrls?.local ?? [];
  if (!url) throw new Error("The pages' server has no address.");
  return { url, close: () => server.close() };
}
