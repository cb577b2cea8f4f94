import { readFileSync } from "node:fs";
import { isNonemptyString, isRecord, parseJson } from "@orvanta/desktop/shared/records.ts";

/** The three secrets of an HQ: they come over a pipe or the environment, never as arguments. */
export interface Bearers {
  readonly management: string;
  readonly chat: string;
  readonly relay?: string;
}

/** Takes the bearers from the pipe, or out of the environment so that no child inherits them. */
export function takeBearers(secretsFd: number | null, env: NodeJS.ProcessEnv): Bearers {
  const given = secretsFd === null ? fromEnvironment(env) : fromPipe(secretsFd);
  const { management, chat, relay } = given;
  if (!isNonemptyString(management) || !isNonemptyString(chat)) {
    throw new Error("the management and chat bearers are required");
  }
  return { management, chat, relay: isNonemptyString(relay) ? relay : undefined };
}

function fromPipe(fd: number): Record<string, unknown> {
  const [line = ""] = readFileSync(fd, "utf8").split("\n");
  // The parser's own error would quote the secrets.
  const value = parseJson(line);
  if (isRecord(value)) return value;
  throw new Error(`descriptor ${fd} holds no bearers`);
}

const VARIABLES = {
  management: "ORVANTA_HQ_TOKEN",
  chat: "ORVANTA_HQ_CHAT_TOKEN",
  relay: "ORVANTA_HQ_RELAY_TOKEN",
} as const;

function fromEnvironment(env: NodeJS.ProcessEnv): Record<string, unknown> {
  return Object.fromEntries(
    Object.entries(VARIABLES).map(([name, variable]) => {
      const value = env[variable];
      delete env[variable];
      return [name, value];
    }),
  );
}
