import type { GatewayRelayInput, VpsDeployRequest } from "../../../shared/hq.ts";
import { plainDigits } from "../../words/typed.ts";

export const emptyRelayForm = {
  name: "",
  managementBaseUrl: "",
  chatBaseUrl: "",
  managementToken: "",
  chatToken: "",
  relayCredential: "",
};
export type RelayForm = Readonly<typeof emptyRelayForm>;

export const emptyVpsForm = {
  host: "",
  user: "",
  sshPort: "",
  sshKeyPath: "",
  gatewayId: "",
  relayUrl: "",
  relayToken: "",
  relayCredential: "",
  repoUrl: "",
  branch: "",
};
export type VpsForm = Readonly<typeof emptyVpsForm>;

export const relayPayload = (form: RelayForm): GatewayRelayInput => ({
  ...form,
  mode: "relay",
  name: cleanOptional(form.name),
  chatBaseUrl: cleanOptional(form.chatBaseUrl),
  relayCredential: cleanOptional(form.relayCredential),
});

/** The folders and the HQ's two tokens are left to the main process. */
export const vpsPayload = (form: VpsForm): VpsDeployRequest => ({
  ...form,
  user: cleanOptional(form.user),
  sshPort: form.sshPort ? Number(plainDigits(form.sshPort)) : undefined,
  sshKeyPath: cleanOptional(form.sshKeyPath),
  relayCredential: cleanOptional(form.relayCredential),
  repoUrl: cleanOptional(form.repoUrl),
  branch: cleanOptional(form.branch),
});

const cleanOptional = (value: string) => value.trim() || undefined;
