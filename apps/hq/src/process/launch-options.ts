import { parseArgs } from "node:util";

export interface LaunchOptions {
  readonly dataDir: string;
  readonly managementPort: number;
  readonly channelPort: number;
  readonly secretsFd: number | null;
  readonly gatewayId: string | null;
  /** The relay that this HQ should keep a connection to, which a development HQ doesn't. */
  readonly relayUrl: string | null;
  readonly controlPlaneUrl: string | null;
}

export function readLaunchOptions(args: readonly string[]): LaunchOptions {
  const { values } = parseArgs({
    args: [...args],
    options: {
      "data-dir": { type: "string" },
      "management-port": { type: "string", default: "0" },
      "channel-port": { type: "string", default: "0" },
      "secrets-fd": { type: "string" },
      "gateway-id": { type: "string" },
      "relay-url": { type: "string" },
      "control-plane-url": { type: "string" },
      // It only marks the command line.
      "hq-instance": { type: "string" },
    },
  });
  const dataDir = values["data-dir"];
  if (!dataDir) throw new Error("--data-dir is required");
  return {
    dataDir,
    managementPort: port("--management-port", values["management-port"]),
    channelPort: port("--channel-port", values["channel-port"]),
    secretsFd: values["secrets-fd"] === undefined ? null : Number(values["secrets-fd"]),
    gatewayId: values["gateway-id"] ?? null,
    relayUrl: values["relay-url"] ?? null,
    controlPlaneUrl: values["control-plane-url"] ?? null,
  };
}

function port(name: string, text: string): number {
  const value = Number(text);
  if (!/^\d+$/.test(text) || value > 65535) throw new Error(`${name} must be a port or 0`);
  return value;
}
