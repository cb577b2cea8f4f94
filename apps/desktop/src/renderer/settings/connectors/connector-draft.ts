/*
 * Holds the form's draft as plain text and turns it into a connector configuration. `isFilledIn`
 * decides whether it can be sent, `draftFault` gives the first reason against it, and
 * `connectorConfig` builds the result without checking again, so the fault check has to come
 * first.
 */
import type { ConnectorConfig, ConnectorTransport } from "../../../shared/integrations.ts";
import { visibleText } from "../../../shared/visible-text.ts";

/**
 * `id` tells rows apart while their keys are still empty or equal; it is not part of the
 * configuration.
 */
export interface Variable {
  readonly id: string;
  readonly key: string;
  readonly value: string;
}

/** What was typed into the form, also into the fields that the chosen type hides. */
export interface ConnectorDraft {
  readonly name: string;
  readonly type: ConnectorTransport["type"];
  readonly url: string;
  readonly command: string;
  readonly args: string;
  readonly variables: readonly Variable[];
  readonly clientId: string;
  readonly clientSecret: string;
  readonly issuer: string;
}

export const EMPTY_DRAFT: ConnectorDraft = {
  name: "",
  type: "streamable-http",
  url: "",
  command: "",
  args: "",
  variables: [],
  clientId: "",
  clientSecret: "",
  issuer: "",
};

export const isFilledIn = ({ name, type, command, url }: ConnectorDraft): boolean =>
  name.trim() !== "" && (type === "stdio" ? command : url).trim() !== "";

export function draftFault(draft: ConnectorDraft): string | null {
  const name = draft.name.trim();
  // Addresses fold these two, so such a connector could never be removed.
  if (name === "." || name === "..") return `"${name}" can't be used as a name here.`;
  const { url, command, args } = draft;
  // Only fields that the chosen type uses are checked, so text left in a hidden field can't block
  // the form.
  const pasted = draft.type === "stdio" ? [name, command, args] : [name, url];
  const unseen = pasted.find((text) => visibleText(text) !== text);
  if (unseen) return `Remove the hidden characters: ${visibleText(unseen)}`;
  const issuer = draft.issuer.trim();
  const isFine = draft.type === "stdio" || issuer === "" || isHttpsUrl(issuer);
  return isFine ? null : "Authorization server must be an https address.";
}

/**
 * Rows with a blank key are dropped, and of two equal keys the later one wins. Keys are trimmed
 * but values are not, since spaces may belong to them.
 */
export function connectorConfig(draft: ConnectorDraft): ConnectorConfig {
  const variables = draft.variables
    .map(({ key, value }) => [key.trim(), value] as const)
    .filter(([key]) => key !== "");
  const auth = draft.type === "stdio" ? undefined : buildAuth(draft);
  return {
    name: draft.name.trim(),
    transport: transportOf(draft),
    ...(variables.length > 0 && { env: Object.fromEntries(variables) }),
    ...(auth && { auth }),
  };
}

function transportOf({ type, url, command, args }: ConnectorDraft): ConnectorTransport {
  if (type !== "stdio") return { type, url };
  // Splits at whitespace, so "-y  server" gives ["-y", "server"], and quotes do not hold words
  // together. Blank text matches nothing, and `args` is then left out.
  const pieces = args.match(/\S+/g);
  return { type, command, ...(pieces && { args: [...pieces] }) };
}

/**
 * Only non-blank fields are sent. When all three are blank there is no `auth` entry at all.
 */
function buildAuth({ clientId, clientSecret, issuer }: ConnectorDraft): ConnectorConfig["auth"] {
  const given = Object.entries({ clientId, clientSecret, issuer })
    .map(([name, value]) => [name, value.trim()] as const)
    .filter(([, value]) => value !== "");
  return given.length > 0 ? { type: "oauth", ...Object.fromEntries(given) } : undefined;
}

/**
 * `URL.parse` gives null for text that is no URL, so bad input ends as false without a throw.
 */
const isHttpsUrl = (text: string) => URL.parse(text)?.protocol === "https:";
