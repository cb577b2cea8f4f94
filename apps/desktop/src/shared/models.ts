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

export interface ClaudeSignIn {
  readonly authorizeUrl: string;
  readonly state: string;
  readonly verifier: string;
}
