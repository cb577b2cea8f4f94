import type { ConnectorStatus, ConnectorTransport } from "@orvanta/desktop/shared/integrations.ts";
import { isRecord } from "@orvanta/desktop/shared/records.ts";
import { invalid } from "../../failure.ts";
import { wildcard } from "../../lib/text.ts";
import { oneOf, text } from "../../routes/fields.ts";
import { newTicket } from "../sign-in-page.ts";

/** Neither its environment nor its client secret is kept: nothing here could use them. */
export interface Connector {
  readonly name: string;
  readonly transport: ConnectorTransport;
  readonly status: ConnectorStatus;
  readonly error?: string;
  /** Of the sign-in that it waits for. */
  readonly ticket?: string;
  readonly plugin?: string;
}

export const inState = (
  { name, transport }: Pick<Connector, "name" | "transport">,
  status: ConnectorStatus,
  error?: string,
): Connector => ({
  name,
  transport,
  status,
  error,
  ticket: status === "awaiting_authorization" ? newTicket() : undefined,
});

export function readTransport(given: unknown): ConnectorTransport {
  const fields = isRecord(given) ? given : {};
  const type = oneOf(fields, "type", ["streamable-http", "sse", "stdio"]);
  if (type === "stdio") {
    const args = Array.isArray(fields.args) ? fields.args.map(String) : undefined;
    return { type, command: text(fields, "command"), args };
  }
  const url = text(fields, "url");
  if (!URL.canParse(url)) throw invalid('"url" must be an address.');
  return { type, url };
}

/** A "*" in the host stays within the host: "https://*.a.test/*" doesn't fit "https://b.test/.a.test/". */
export function isAllowed(url: string, patterns: readonly string[]): boolean {
  const { origin, pathname, search } = new URL(url);
  const fits = (pattern: string) => {
    const [, host = "", path = "/*"] = /^((?:[^/]*\/\/)?[^/]*)(\/.*)?$/.exec(pattern) ?? [];
    return wildcard(host).test(origin) && wildcard(path).test(pathname + search);
  };
  return patterns.length === 0 || patterns.some(fits);
}
