import { connect } from "node:net";

/** Where the HQ must listen; without them it picks its ports itself. */
export interface FixedPorts {
  readonly management?: number | undefined;
  readonly channel?: number | undefined;
}

export function resolveGatewayPorts(env = process.env): FixedPorts {
  const management = parsePort(env, "KM_GATEWAY_MANAGEMENT_PORT");
  const channel = parsePort(env, "KM_GATEWAY_CHANNEL_PORT");
  if (management !== undefined && management === channel) {
    throw new Error("KM_GATEWAY_MANAGEMENT_PORT and KM_GATEWAY_CHANNEL_PORT must differ");
  }
  return { management, channel };
}

function parsePort(env: NodeJS.ProcessEnv, name: string): number | undefined {
  const value = env[name];
  if (!value?.trim()) return undefined;
  const port = Number(value.trim());
  if (!Number.isInteger(port) || port < 1 || port > 65535) {
    throw new Error(`${name} must be an integer between 1 and 65535, got "${value}"`);
  }
  return port;
}

const ANSWER_TIMEOUT_MS = 1500;

/** No answer at all counts as free. */
export function isPortFree(port: number): Promise<boolean> {
  return new Promise((resolve) => {
    const socket = connect({ host: "127.0.0.1", port, timeout: ANSWER_TIMEOUT_MS });
    const end = (isFree: boolean) => {
      socket.destroy();
      resolve(isFree);
    };
    socket.once("connect", () => end(false));
    socket.once("error", () => end(true));
    // This process may have been held up itself, and the connection stand already.
    socket.once("timeout", () => setImmediate(end, true));
  });
}
