import { parseJson } from "../../shared/json.ts";
import { isRecord } from "../../shared/records.ts";
import { ipcErrorMessage } from "../lib/ipc-error.ts";

const REFUSAL = /(?:HQ createAgent failed: (\d+)\b|Management API error (\d+):) ?([\s\S]*)$/;
const SURE_STATUSES = ["400", "401", "403", "404", "409", "422"];

/** The HQ said no, so there is no agent. After any other failure there may be one. */
export function isKnownCreationRefusal(failure: unknown): boolean {
  const [, typed, direct] = REFUSAL.exec(ipcErrorMessage(failure)) ?? [];
  return SURE_STATUSES.includes(typed ?? direct ?? "");
}

export function creationRefusalMessage(failure: unknown): string {
  const text = ipcErrorMessage(failure);
  if (/already (registered|exists)/i.test(text)) {
    return "This agent name is in use. Enter another name.";
  }
  const body = parseJson(REFUSAL.exec(text)?.[3]);
  const error = isRecord(body) ? body.error : undefined;
  const said = isRecord(error) ? error.message : error;
  return typeof said === "string" ? said : text;
}
