import { userInfo } from "node:os";
import { runTool } from "../../lib/system-tool.ts";

/** Whether someone else can log in to this computer. In doubt, yes. */
export async function otherMacUserExists(): Promise<boolean> {
  const args = [".", "-list", "/Users", "UniqueID"];
  const listing = await runTool("dscl", args, { timeout: 5000 }).catch(() => "");
  return listsOtherUser(listing, userInfo().username);
}

/** Names that begin with "_" and ids below 500 belong to the system. */
export function listsOtherUser(listing: string, me: string): boolean {
  if (!listing.trim()) return true;
  return listing.split("\n").some((line) => {
    const [name = "", id] = line.trim().split(/\s+/);
    return name !== "" && !name.startsWith("_") && name !== me && Number(id) >= 500;
  });
}
