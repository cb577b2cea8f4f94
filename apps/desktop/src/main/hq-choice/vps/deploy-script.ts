import type { Deployment } from "./deploy-request.ts";
import installHq from "./install-hq.sh?raw";

/** It holds the tokens, so it travels on the input of `ssh` and never as an argument. */
export function buildVpsGatewayDeployScript(deployment: Deployment): string {
  const variables = {
    INSTALL_DIR: deployment.installDir,
    DATA_DIR: deployment.dataDir,
    REPO_URL: deployment.repoUrl,
    BRANCH: deployment.branch,
    GATEWAY_ID: deployment.gatewayId,
    RELAY_URL: deployment.relayUrl,
    RELAY_TOKEN: deployment.relayToken,
    MANAGEMENT_TOKEN: deployment.managementToken,
    CHAT_TOKEN: deployment.chatToken,
  };
  const lines = Object.entries(variables).map(([name, value]) => `${name}=${shellQuote(value)}`);
  return [...lines, installHq].join("\n");
}

const shellQuote = (value: string) => `'${value.replaceAll("'", `'"'"'`)}'`;

/** For a command that the user reads: a word is quoted only where a shell needs it. */
export const shellWord = (word: string) =>
  /^[\w@%+=:,./~-]+$/.test(word) ? word : shellQuote(word);
