const { env } = process;

/** The layer's own settings. They come from the environment, so the application needs no branch for them. */
export const settings = {
  chromium: env.CHROMIUM_SHELL_CHROMIUM || "chromium",
  /** The path of the socket through which tests and people without a desktop work the application. */
  control: env.CHROMIUM_SHELL_CONTROL,
  /** The resources folder of a packaged run. */
  resources: env.CHROMIUM_SHELL_PACKAGED,
  /** How long a page may leave a question unanswered before it counts as hanging. */
  hangAfterMs: Number(env.CHROMIUM_SHELL_HANG_MS || 15_000),
};
