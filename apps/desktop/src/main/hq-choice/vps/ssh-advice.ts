import type { Deployment } from "./deploy-request.ts";
import { shellWord } from "./deploy-script.ts";

/**
 * `ssh` has nobody to ask here. What it would ask can be answered once in a terminal: the sentence
 * that says how, or nothing when it failed for another reason.
 */
export function whatToType(errorOutput: string, deployment: Deployment): string | null {
  const { host, user, sshPort, sshKeyPath } = deployment;
  const key = sshKeyPath && ` ${shellWord(sshKeyPath)}`;
  if (/Permission denied \(/.test(errorOutput)) {
    return `${host} did not accept your SSH key. If the key has a passphrase, type "ssh-add${key}" once in a terminal, then deploy again.`;
  }
  // A key that has changed may be somebody else's server: there the warning of `ssh` is shown.
  const isUnknown =
    /Host key verification failed/.test(errorOutput) && !/CHANGED/.test(errorOutput);
  if (!isUnknown) return null;
  const port = sshPort ? ` -p ${sshPort}` : "";
  const place = user ? `${user}@${host}` : host;
  return `This computer has never connected to ${host}. Type "ssh${port} ${place}" once in a terminal and answer "yes", then deploy again.`;
}
