export interface CatalogModel {
  /** "<provider>/<model>", as an agent's configuration stores it. */
  readonly value: string;
  readonly label: string;
  readonly provider: string;
}

export interface ModelCatalog {
  readonly models: readonly CatalogModel[];
}

export interface RuntimeProvider {
  readonly id: string;
  readonly label: string;
  readonly keyless?: boolean;
  readonly pluginName?: string;
  readonly ui?: {
    readonly sortOrder?: number;
    readonly description?: string;
    readonly keyConsoleUrl?: string;
    readonly keyPlaceholder?: string;
  };
}

export interface RuntimePlugins {
  readonly providers: readonly RuntimeProvider[];
  readonly plugins: readonly Readonly<Record<string, unknown>>[];
}

export interface ProviderKeyCheck {
  readonly result: "accepted" | "not_accepted" | "not_checked";
  readonly checkedAt: string | null;
}

export interface ProviderOAuthCredential {
  readonly provider: string;
  readonly name: string;
  readonly access: string;
  readonly refresh: string;
  readonly expires: number;
}

export type SignInResult =
  { readonly success: true } | { readonly success: false; readonly error: string };

export interface ClaudeOAuthFlow {
  readonly authorizeUrl: string;
  readonly state: string;
  readonly verifier: string;
}

/** Where the HQ's list of models came from, and what it left out. */
export interface ModelsDebugSnapshot {
  /** "live": from the providers; "bootstrap": the built-in list, while no provider has a key. */
  readonly source: string;
  readonly fetchedAt: string;
  readonly supportedModelsReviewedAt: string;
  readonly providersConfigured: readonly string[];
  readonly providersAvailable: readonly string[];
  readonly models: readonly { readonly value: string; readonly label: string }[];
  readonly bootstrap: readonly { readonly value: string; readonly label: string }[];
  readonly patterns: readonly {
    readonly provider: string;
    readonly pattern: string;
    readonly tier: number | string;
  }[];
  /** The last failed fetch of each provider. */
  readonly errors: Readonly<Record<string, string>>;
}
