import { bridge } from "../../shared/bridge-contract.ts";
import type { ProviderOAuthCredential, SignInResult } from "../../shared/models.ts";
import { KEY_NAME_ERROR, providerSecretKey } from "../../shared/provider-credentials.ts";
import {
  completeClaudeOAuth,
  prepareClaudeOAuth,
} from "../account/provider-sign-ins/claude-sign-in.ts";
import { CODEX_ENDED, startCodexOAuth } from "../account/provider-sign-ins/codex-sign-in.ts";
import { startOpenRouterOAuth } from "../account/provider-sign-ins/openrouter-sign-in.ts";
import type { ProviderServices } from "../account/provider-sign-ins/provider-services.ts";
import { createSoleFlow } from "../account/provider-sign-ins/sole-flow.ts";
import { type AskSameHq, type HqInUse, stayWithHq } from "../hq-connection/active-hq/same-hq.ts";
import { setCredentialAndRecordSetup } from "../hq-connection/management/provider-catalog.ts";
import { failureSentence } from "../hq-connection/management/told-failure.ts";
import { errorMessage } from "../lib/error-message.ts";
import type { ChannelRegistry } from "./channel-registry.ts";

export interface ProviderSignInDeps extends HqInUse {
  readonly services: ProviderServices;
  readonly openBrowser: (address: string) => Promise<void>;
  readonly markSetupCompleted: () => Promise<void>;
  /** Where the browser comes back from Codex, if not where its provider sends everybody. */
  readonly codexPort?: number;
}

/** Signs the HQ in to AI providers. It gets each result at once; nothing of it stays here. */
export function registerProviderSignInChannels(
  channels: ChannelRegistry,
  deps: ProviderSignInDeps,
) {
  const { services, openBrowser, markSetupCompleted } = deps;
  const codex = createSoleFlow(CODEX_ENDED);
  const openRouter = createSoleFlow("The sign-in was cancelled.");

  async function keep(askHq: AskSameHq, credential: ProviderOAuthCredential) {
    await askHq((hq) => hq.setProviderOAuthCredential(credential));
    await markSetupCompleted();
    return SIGNED_IN;
  }

  channels.handle(bridge.claudePrepareOAuth, async () => {
    const signIn = prepareClaudeOAuth(services.claude);
    await openBrowser(signIn.authorizeUrl);
    return signIn;
  });
  channels.handle(bridge.claudeCompleteOAuth, (keyName, code, state, verifier) =>
    answering("[claude-auth] OAuth error:", async () => {
      const askHq = await stayWithHq(deps);
      const tokens = await completeClaudeOAuth(services.claude, code, { state, verifier });
      return keep(askHq, { provider: "anthropic", name: keyName, ...tokens });
    }),
  );

  channels.handle(bridge.codexStartOAuth, (keyName) =>
    answering("[codex-auth] OAuth error:", () =>
      codex.run(async (cancelled) => {
        const askHq = await stayWithHq(deps, cancelled);
        const tokens = await startCodexOAuth(
          { service: services.codex, openBrowser, port: deps.codexPort },
          cancelled,
        );
        return keep(askHq, { provider: "openai", name: keyName, ...tokens });
      }),
    ),
  );
  channels.handle(bridge.codexCancelOAuth, codex.cancel);
  // The HQ refreshes its tokens by itself.
  channels.handle(bridge.codexRefreshToken, () => SIGNED_IN);

  channels.handle(bridge.openrouterStartOAuth, (keyName) =>
    answering("[openrouter-auth] sign-in error:", () =>
      openRouter.run(async (cancelled) => {
        const name = providerSecretKey("openrouter", keyName);
        if (!isKeyName(keyName) && !(await (await deps.hq()).listCredentials()).includes(name)) {
          return { success: false, error: KEY_NAME_ERROR };
        }
        const askHq = await stayWithHq(deps, cancelled);
        const key = await startOpenRouterOAuth(
          { service: services.openRouter, openBrowser },
          cancelled,
        );
        await askHq((hq) => setCredentialAndRecordSetup(hq, name, key, markSetupCompleted));
        return SIGNED_IN;
      }),
    ),
  );
  channels.handle(bridge.openrouterCancelOAuth, openRouter.cancel);
}

const SIGNED_IN: SignInResult = { success: true };

const isKeyName = (value: unknown) =>
  typeof value === "string" && /^[A-Za-z0-9-]{1,64}$/.test(value);

/** The page shows the sentence as it is. */
async function answering(log: string, signIn: () => Promise<SignInResult>): Promise<SignInResult> {
  try {
    return await signIn();
  } catch (error) {
    console.error(log, errorMessage(error));
    return { success: false, error: failureSentence(error) };
  }
}
