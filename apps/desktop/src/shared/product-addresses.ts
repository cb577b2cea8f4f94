/** Where people find help outside the application. A build for other hosts changes this file. */
export const PRODUCT_ADDRESSES = {
  webApp: "app.orvanta.example",
  phoneApp: "https://get.orvanta.example/iphone",
  support: "support@orvanta.example",
  helpSite: "https://help.orvanta.example",
} as const;
