import { stripVTControlCharacters } from "node:util";
import type {
  DeploymentStatus,
  GatewayConnectionProfile,
  VpsDeployRequest,
} from "../../../shared/hq.ts";
import { generateToken } from "../../hq-lifecycle/keychain/token.ts";
import { inBackground } from "../../lib/in-background.ts";
import { quietDelay, timeLeft } from "../../lib/timers.ts";
import { withoutSecrets } from "../../lib/without-secrets.ts";
import type { SettingsStore } from "../../settings/settings-store.ts";
import { failWithCheckSentence, type RemoteHqDeps } from "../relay-connection.ts";
import { normalizeGatewayRelayInput, type RemoteHq } from "../relay-input.ts";
import type { RemoteHqs } from "../remote-hqs.ts";
import { checkDeployRequest, type Deployment } from "./deploy-request.ts";
import { buildVpsGatewayDeployScript, shellWord } from "./deploy-script.ts";
import { buildSshArgs, type SshRunner, sshTarget } from "./ssh.ts";
import { whatToType } from "./ssh-advice.ts";

/** A service counts as running before its HQ listens and has reached the relay. */
const START_PATIENCE_MS = 60_000;
const ASK_AGAIN_MS = 1000;
const SHOWN_CHARACTERS = 2000;

export function createVpsDeployer(
  deps: RemoteHqDeps &
    Pick<RemoteHqs, "keep"> & { runSsh: SshRunner; settings: Pick<SettingsStore, "get" | "set"> },
) {
  let running: AbortController | null = null;
  let last: { readonly name: string; readonly end: Promise<void> } | undefined;
  let ready: RemoteHq | null = null;
  /** The name of a new HQ whose keys are nowhere else yet. */
  let unkept: string | undefined;

  /** The next start tells of it: the application may end before the keys are kept, or the HQ is taken. */
  function remember(deploying: string | undefined): void {
    unkept = deploying;
    inBackground(deps.settings.set({ deploying }), "[vps] could not remember the deployment:");
  }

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
    const isTimeLeft = timeLeft(START_PATIENCE_MS);
    while (true) {
      signal.throwIfAborted();
      try {
        await deps.check(hq);
        return;
      } catch (error) {
        if (!isTimeLeft()) failWithCheckSentence(error);
      }
      await quietDelay(ASK_AGAIN_MS, signal);
    }
  }

  async function install(deployment: Deployment, signal: AbortSignal): Promise<void> {
    const before = unkept;
    remember(deployment.name);
    try {
      await deployGatewayToVps(deployment, signal);
      const { profile, secrets } = normalizeGatewayRelayInput(deployment);
      const server = sshTarget(deployment).map(shellWord).join(" ");
      const hq = { profile: { ...profile, server }, secrets };
      // Nobody has seen its tokens, and its first answer may take longer than anybody waits here.
      await deps.keep(hq).then(
        () => remember(undefined),
        (error: unknown) => console.warn("[vps] could not keep the new HQ's keys:", error),
      );
      await waitForHq(hq, signal);
      ready = hq;
    } catch (error) {
      remember(before);
      throw error;
    } finally {
      running = null;
    }
  }

  return {
    /**
     * Installs an HQ on the user's server, and answers once it can be taken: minutes later the user may
     * be busy elsewhere.
     */
    async deploy(request: VpsDeployRequest): Promise<void> {
      if (running) throw new Error("A deployment is already running. Wait for it to end.");
      const deployment = checkDeployRequest(request, generateToken);
      running = new AbortController();
      last = { name: deployment.name, end: install(deployment, running.signal) };
      return last.end;
    },
    /** Whether the keys of a new HQ would be lost with this run of the application. */
    hasNewHq: () => unkept !== undefined,
    /** For a page that didn't start it: the deployment that runs, or the new HQ until it is taken. */
    async status(): Promise<DeploymentStatus | null> {
      if (running && last) return { name: last.name, state: "running" };
      if (ready) return { name: ready.profile.name ?? "", state: "ready" };
      const { deploying } = await deps.settings.get();
      if (deploying === undefined) return null;
      remember(undefined);
      return { name: deploying, state: "interrupted" };
    },
    /** Ends as the last deployment does. */
    end: async () => last?.end,
    /** Hands over the new HQ. It stays known here while the answer is null. */
    async take<Status>(use: (hq: RemoteHq) => Promise<Status | null>): Promise<Status | null> {
      if (!ready) throw new Error("orvanta no longer knows the new HQ. Deploy it again.");
      const status = await use(ready);
      if (status) {
        ready = null;
        remember(undefined);
      }
      return status;
    },
    /** A new HQ is among the known ones too, and may have been chosen there. */
    taken({ managementBaseUrl }: GatewayConnectionProfile): void {
      if (ready?.profile.managementBaseUrl === managementBaseUrl) ready = null;
    },
    /** For the end of the application. */
    stop: () => running?.abort(),
  };
}

/** A shell that traces its commands prints the tokens too. */
function shownOutput(output: string, deployment: Deployment): string {
  const { managementToken, chatToken, relayToken } = deployment;
  const tokens = [managementToken, chatToken, relayToken];
  const text = withoutSecrets(stripVTControlCharacters(output), tokens, "<token>").trim();
  return text.length > SHOWN_CHARACTERS ? `…${text.slice(-SHOWN_CHARACTERS)}` : text;
}
