/** Scripts that run in the main process before the application, given to it as `NODE_OPTIONS`. */
const preload = (script: string) => ({
  NODE_OPTIONS: `--import=data:text/javascript,${encodeURIComponent(script)}`,
});

/** What the application does once a minute, it does ten times a second. */
export const hurriedMinutes = preload(`
  const { setInterval } = globalThis;
  globalThis.setInterval = (run, ms, ...rest) => setInterval(run, ms === 60000 ? 100 : ms, ...rest);
`);

/** The signal SIGUSR2 makes it throw an error that nobody catches. */
export const crashOnSignal = (message: string) =>
  preload(`process.on("SIGUSR2", () => { throw new RangeError(${JSON.stringify(message)}); });`);

/** Only on a Mac does it look whether the keychain will ask the user: for that look, this is one. */
export const keychainMayAsk = preload(`
  const { platform } = process;
  Object.defineProperty(process, "platform", {
    get: () => (new Error().stack.includes("at keychainItemExists ") ? "darwin" : platform),
  });
`);
