import { api } from "../lib/api.ts";
import { settle, settleRemoval } from "./settle.ts";

const isStored = async (name: string) => (await api.credentialsList()).includes(name);

/** The HQ shows no value to anybody: only of a new one can be seen whether it is there. */
export const saveCredential = (name: string, value: string, isNew: boolean): Promise<unknown> =>
  settle(() => api.credentialsSet(name, value), isNew ? () => isStored(name) : undefined);

export const removeCredential = (name: string): Promise<unknown> =>
  settleRemoval(
    () => api.credentialsRemove(name),
    async () => !(await isStored(name)),
  );
