export const APP_NAME = "orvanta";

/** What an unpackaged run is for: a data folder of its own marks a test. */
export const devChannel = (env: NodeJS.ProcessEnv): "dev" | "test" =>
  env.KM_DATA_DIR ? "test" : "dev";

export const getAppTitle = (packaged: boolean, env: NodeJS.ProcessEnv): string =>
  packaged ? APP_NAME : `${APP_NAME} (${devChannel(env)})`;
