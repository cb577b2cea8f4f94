import type { VpsDeployRequest } from "../../../shared/hq.ts";
import { DEFAULT_BRANCH, DEFAULT_REPO_URL } from "../../../shared/product-addresses.ts";
import { deriveRelayConnectionUrls, type RelayedUrls, required } from "../relay-input.ts";

const DEFAULT_INSTALL_DIR = "~/.zelk/vps-gateway/Zelk";
const DEFAULT_DATA_DIR = "~/.zelk/gateway";

/** What can stand unquoted in the server's secrets file. */
const ENV_FILE_VALUE = /^[A-Za-z0-9._~+/=:-]+$/;
const HEADER_VALUE = /^[\x20-\x7e]*$/;

/** A request that has passed every check that needs no server. Blank means "not given". */
export interface Deployment extends RelayedUrls {
  readonly host: string;
  readonly user: string;
  /** 0: whatever the user's SSH configuration says. */
  readonly sshPort: number;
  readonly sshKeyPath: string;
  readonly installDir: string;
  readonly dataDir: string;
  readonly repoUrl: string;
  readonly branch: string;
  readonly gatewayId: string;
  readonly relayUrl: string;
  readonly relayToken: string;
  readonly managementToken: string;
  readonly chatToken: string;
  readonly relayCredential: string;
  readonly name: string;
}

/** Fills in the defaults; fails with the sentence to show. */
export function checkDeployRequest(request: VpsDeployRequest, newToken: () => string): Deployment {
  const host = required("VPS host", request.host.trim());
  const gatewayId = required("HQ id", request.gatewayId.trim());
  const relayUrl = required("Relay URL", request.relayUrl.trim());
  return {
    relayToken: token("Relay token", required("Relay token", request.relayToken.trim())),
    managementToken: token("Management token", given(request.managementToken) || newToken()),
    chatToken: token("Chat token", given(request.chatToken) || newToken()),
    relayCredential: matching(HEADER_VALUE, "Relay credential", given(request.relayCredential)),
    ...deriveRelayConnectionUrls(relayUrl, gatewayId),
    gatewayId,
    relayUrl,
    name: given(request.name) || gatewayId,
    host: sshName("VPS host", host),
    user: sshName("User", given(request.user)),
    sshPort: port(request.sshPort ?? 0),
    sshKeyPath: oneLine("SSH key", given(request.sshKeyPath)),
    installDir: oneLine("Install folder", given(request.installDir) || DEFAULT_INSTALL_DIR),
    dataDir: oneLine("Data folder", given(request.dataDir) || DEFAULT_DATA_DIR),
    repoUrl: operand("Repo URL", given(request.repoUrl) || DEFAULT_REPO_URL),
    branch: operand("Branch", given(request.branch) || DEFAULT_BRANCH),
  };
}

const given = (value: string | undefined) => value?.trim() ?? "";

function matching(pattern: RegExp, what: string, value: string): string {
  if (!pattern.test(value)) throw new Error(`${what} contains a character that is not permitted`);
  return value;
}

const token = (what: string, value: string) => matching(ENV_FILE_VALUE, what, value);

/** A line break would begin a new setting in the service's unit. */
const oneLine = (what: string, value: string) => matching(/^\P{Cc}*$/u, what, value);

/** `ssh` and `git` would take it for an option, and some of their options run commands. */
function operand(what: string, value: string): string {
  if (value.startsWith("-")) throw new Error(`${what} must not begin with "-"`);
  return oneLine(what, value);
}

/** An older `ssh` hands these to a shell unchecked where the user has set a proxy command. */
const sshName = (what: string, value: string) =>
  matching(/^[^'"`$;&<>|(){}]*$/, what, operand(what, value));

function port(value: number): number {
  if (Number.isInteger(value) && value >= 0 && value <= 65_535) return value;
  throw new Error("SSH port must be a whole number from 1 to 65535");
}
