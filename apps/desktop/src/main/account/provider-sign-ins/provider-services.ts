export interface ProviderServices {
  readonly claude: ClaudeService;
  readonly codex: CodexService;
  readonly openRouter: OpenRouterService;
}

export interface ClaudeService {
  readonly signInPage: string;
  /** Shows the code to paste and exchanges it. */
  readonly platform: string;
  readonly clientId: string;
}

export interface CodexService {
  readonly authorizationServer: string;
  readonly clientId: string;
}

export interface OpenRouterService {
  readonly signInPage: string;
  readonly api: string;
}

/**
 * Where the AI providers sign people in, each value a setting. Claude and Codex know an application
 * by the client id that they gave its maker: a build for users has its own ids in place of "".
 */
export function readProviderServices(env: NodeJS.ProcessEnv): ProviderServices {
  const openRouter = env.ORVANTA_OPENROUTER_URL || "https://openrouter.ai";
  return {
    claude: {
      signInPage: env.ORVANTA_CLAUDE_SIGN_IN_URL || "https://claude.ai",
      platform: env.ORVANTA_CLAUDE_PLATFORM_URL || "https://platform.claude.com",
      clientId: env.ORVANTA_CLAUDE_CLIENT_ID || "",
    },
    codex: {
      authorizationServer: env.ORVANTA_CODEX_URL || "https://auth.openai.com",
      clientId: env.ORVANTA_CODEX_CLIENT_ID || "",
    },
    openRouter: { signInPage: openRouter, api: openRouter },
  };
}
