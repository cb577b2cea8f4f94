import { api } from "../lib/api.ts";
import { settle, settleRemoval } from "./settle.ts";

/** The HQ shows no value to anybody, so nobody can look whether it is there. */
export const saveCredential = (name: string, value: string): Promise<unknown> =>
  settle(() => api.credentialsSet(name, value));

export const removeCredential = (name: string): Promise<unknown> =>
  settleRemoval(
    () => api.credentialsRemove(name),
    async () => !(await api.credentialsList()).includes(name),
  );
