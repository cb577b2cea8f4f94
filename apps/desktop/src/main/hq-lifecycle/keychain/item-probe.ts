import { type RunTool, runTool } from "../../lib/system-tool.ts";
import { resolveKeychainService } from "./accounts.ts";

const SECURITY_ITEM_NOT_FOUND = 44;

/**
 * Whether the service holds the account, or any account. Only macOS can tell without reading a
 * secret, which would ask the user for permission.
 */
export async function keychainItemExists(
  account?: string,
  { platform = process.platform, run = runTool as RunTool, service = resolveKeychainService } = {},
): Promise<boolean> {
  if (platform !== "darwin" || account?.startsWith("-")) return false;
  const which = ["-s", service(), ...(account ? ["-a", account] : [])];
  try {
    await run("security", ["find-generic-password", ...which], { timeout: 3000 });
    return true;
  } catch (error) {
    if ((error as { code?: unknown }).code === SECURITY_ITEM_NOT_FOUND) return false;
    throw error;
  }
}
