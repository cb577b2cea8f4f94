import { stripVTControlCharacters } from "node:util";
import type { VpsDeployRequest } from "../../../shared/hq.ts";
import { generateToken } from "../../hq-lifecycle/keychain/token.ts";
import { quietDelay } from "../../lib/timers.ts";
import { failWithCheckSentence, type RemoteHqDeps } from "../relay-connection.ts";
import { normalizeGatewayRelayInput, type RemoteHq } from "../relay-input.ts";
import { checkDeployRequest, type Deployment } from "./deploy-request.ts";
import { buildVpsGatewayDeployScript } from "./deploy-script.ts";
import { buildSshArgs, type SshRunner } from "./ssh.ts";
import { whatToType } from "./ssh-advice.ts";

/** A service counts as running before its HQ listens and has reached the relay. */
const START_PATIENCE_MS = 60_000;
const ASK_AGAIN_MS = 1000;
const SHOWN_CHARACTERS = 2000;

export interface VpsDeployer {
  /** Installs an HQ on the user's server, and answers once it can be used. */
  deploy(request: VpsDeployRequest): Promise<RemoteHq>;
  isRunning(): boolean;
  /** For the end of the application. */
  stop(): void;
}

export function createVpsDeployer(deps: RemoteHqDeps & { runSsh: SshRunner }): VpsDeployer {
  let running: AbortController | null = null;

  async function deployGatewayToVps(deployment: Deployment, signal: AbortSignal): Promise<void> {
    const script = buildVpsGatewayDeployScript(deployment);
    const args = buildSshArgs(deployment);
    const { code, errorOutput } = await deps.runSsh(args, script, signal);
    if (code === 0) return;
    const reason =
      (code === 255 && whatToType(errorOutput, deployment)) || shownOutput(errorOutput, deployment);
    throw new Error(reason ? `SSH deployment failed: ${reason}` : "SSH deployment failed");
  }

  async function waitForHq(hq: RemoteHq, signal: AbortSignal): Promise<void> {
    const deadline = Date.now() + START_PATIENCE_MS;
    while (true) {
      signal.throwIfAborted();
      try {
        await deps.check(hq);
        return;
      } catch (error) {
        if (Date.now() >= deadline) failWithCheckSentence(error);
      }
      await quietDelay(ASK_AGAIN_MS, signal);
    }
  }

  return {
    async deploy(request) {
      if (running) throw new Error("A deployment is already running. Wait for it to end.");
      const deployment = checkDeployRequest(request, generateToken);
      running = new AbortController();
      const { signal } = running;
      try {
        await deployGatewayToVps(deployment, signal);
        const hq = normalizeGatewayRelayInput(deployment, deps.now());
        await waitForHq(hq, signal);
        return hq;
      } finally {
        running = null;
      }
    },
    isRunning: () => running !== null,
    stop: () => running?.abort(),
  };
}

/** A shell that traces its commands prints the tokens too. */
function shownOutput(output: string, deployment: Deployment): string {
  const { managementToken, chatToken, relayToken } = deployment;
  const text = [managementToken, chatToken, relayToken]
    .sort((a, b) => b.length - a.length)
    .reduce((rest, token) => rest.replaceAll(token, "<token>"), stripVTControlCharacters(output))
    .trim();
  return text.length > SHOWN_CHARACTERS ? `…${text.slice(-SHOWN_CHARACTERS)}` : text;
}
