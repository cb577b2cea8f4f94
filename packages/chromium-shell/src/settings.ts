/** The layer's own settings. They come from the environment, so an application needs no branch for them. */
export const settings = {
  chromium: process.env.CHROMIUM_SHELL_CHROMIUM ?? "chromium",
  /** The path of the socket through which tests and people without a desktop work the application. */
  control: process.env.CHROMIUM_SHELL_CONTROL,
  /** The resources folder of a packaged run. */
  resources: process.env.CHROMIUM_SHELL_PACKAGED,
};
