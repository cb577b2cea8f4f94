import { hostname } from "node:os";
import { bounded } from "../../lib/in-background.ts";
import { type RunTool, runTool } from "../../lib/system-tool.ts";
import { readHqMeta } from "./hq-meta.ts";

interface Computer {
  readonly platform: NodeJS.Platform;
  readonly run: RunTool;
  readonly hostname: () => string;
}

const thisComputer: Computer = { platform: process.platform, run: runTool, hostname };

/** How the user knows this computer: its own name on macOS, elsewhere a readable host name. */
export async function macHqLabel({ platform, run, hostname } = thisComputer): Promise<string> {
  const askName = () => run("scutil", ["--get", "ComputerName"], { timeout: 2000 });
  const name = platform === "darwin" ? (await bounded(askName, "", 2500)).trim() : "";
  return name || readable(hostname()) || "My Mac";
}

let label: Promise<string> | undefined;

/** Asked once for the life of the process; it names HQs that have no name yet. */
export function thisMacHqLabel(): Promise<string> {
  label ??= macHqLabel();
  return label;
}

/** "Studio-MacBook-Pro.local" reads "Studio MacBook Pro". */
const readable = (host: string): string =>
  host
    .replace(/\.local$/i, "")
    .replace(/[-_]+/g, " ")
    .trim()
    .slice(0, 64);

/** What the HQ in this folder is called on this computer. */
export const localHqLabel = async (dir: string): Promise<string> =>
  (await readHqMeta(dir))?.displayName || thisMacHqLabel();

/** An account service that is away says nothing for long, and the field of the name would stay empty. */
const ACCOUNT_MS = 2000;

/** What the account calls this HQ; null where it can't say. */
export async function accountHqLabel(deps: {
  getIssuedGateway(): Promise<{ readonly gatewayId: string } | null>;
  getToken(): Promise<string | null>;
  listGateways(): Promise<
    readonly { readonly gatewayId: string; readonly displayName: string | null }[]
  >;
}): Promise<string | null> {
  const askAccount = async () => {
    const issued = await deps.getIssuedGateway();
    if (!issued || !(await deps.getToken())) return null;
    const listed = await deps.listGateways();
    return listed.find(({ gatewayId }) => gatewayId === issued.gatewayId)?.displayName;
  };
  return (await bounded(askAccount, null, ACCOUNT_MS)) || null;
}
