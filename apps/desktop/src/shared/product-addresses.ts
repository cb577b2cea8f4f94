/** Where people find help outside the application. A build for other hosts changes this file. */
export const PRODUCT_ADDRESSES = {
  webApp: "app.orvanta.example",
  phoneApp: "https://get.orvanta.example/iphone",
  support: "support@orvanta.example",
  helpSite: "https://help.orvanta.example",
} as const;

/** Where a server gets the HQ's source unless the user names another place. */
export const DEFAULT_REPO_URL = "https://git.orvanta.example/orvanta.git";
export const DEFAULT_BRANCH = "main";
