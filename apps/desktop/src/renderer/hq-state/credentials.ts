import { createLatestByName } from "../../shared/latest.ts";
import { api } from "../lib/bridge.ts";
import { settleBySending, settleRemoval } from "./settle.ts";

const changesOf = createLatestByName();

/** Sent again when its answer was lost, unless the name has got or lost a key since. */
export function saveCredential(name: string, value: string): Promise<unknown> {
  const change = changesOf(name).begin();
  return settleBySending(async () => {
    if (change.isLast()) await api().credentialsSet(name, value);
  });
}

export function removeCredential(name: string): Promise<unknown> {
  changesOf(name).begin();
  return settleRemoval(
    () => api().credentialsRemove(name),
    async () => !(await api().credentialsList()).includes(name),
  );
}
