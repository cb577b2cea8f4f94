import { join } from "node:path";
import { resolveConfig } from "electron-vite";
import { createServer } from "vite";
import { root } from "../lib/commands.ts";

/** Serves the pages from their sources; an open page takes in each change without starting anew. */
export async function startPageServer(): Promise<{ url: string; close(): Promise<void> }> {
  const { config } = await resolveConfig(
    { root: join(root, "apps/desktop"), logLevel: "warn" },
    "serve",
  );
  const server = await createServer({ ...config?.renderer, server: { host: "127.0.0.1" } });
  await server.listen();
  const [url] = server.resolvedUrls?.local ?? [];
  if (!url) throw new Error("The pages' server has no address.");
  return { url, close: () => server.close() };
}
