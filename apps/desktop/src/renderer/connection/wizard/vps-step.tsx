import { DEFAULT_BRANCH, DEFAULT_REPO_URL } from "../../../shared/product-addresses.ts";
import { Button } from "../../ui/button.tsx";
import { useDeployment } from "../deployment.ts";
import { ReadableAddressNote } from "../readable-address-note.tsx";
import type { VpsForm } from "./forms.ts";
import type { ConnectionWizard } from "./use-connection-wizard.ts";
import { type FormField, WizardForm } from "./wizard-form.tsx";

const FIELDS: readonly FormField<VpsForm>[] = [
  { field: "host", label: "Host", placeholder: "203.0.113.10" },
  { field: "user", label: "User", placeholder: "zelk" },
  { field: "sshPort", label: "SSH port", placeholder: "22", inputMode: "numeric" },
  { field: "sshKeyPath", label: "SSH key", placeholder: "~/.ssh/id_ed25519" },
  { field: "gatewayId", label: "HQ id", placeholder: "vps-1" },
  { field: "relayUrl", label: "Relay URL", placeholder: "wss://relay.example" },
  { field: "relayToken", label: "Relay token", type: "password" },
  { field: "relayCredential", label: "VPS relay credential", type: "password" },
  { field: "repoUrl", label: "Repo URL", placeholder: DEFAULT_REPO_URL },
  { field: "branch", label: "Branch", placeholder: DEFAULT_BRANCH },
];

export function VpsStep({ wizard, onBack }: { wizard: ConnectionWizard; onBack: () => void }) {
  const isDeploying = useDeployment(({ deployment }) => deployment?.state === "running");
  return (
    <WizardForm
      label="Self-host on a VPS"
      fields={FIELDS}
      form={wizard.vps}
      onEdit={wizard.editVps}
      onBack={onBack}
      onSubmit={wizard.deploy}
    >
      <ReadableAddressNote addresses={[wizard.vps.relayUrl]} />
      <Button
        type="submit"
        look="primary"
        className="mt-1 self-start"
        disabled={isDeploying || wizard.running !== null}
        busy={isDeploying}
      >
        {isDeploying ? "Deploying..." : "Deploy and connect"}
      </Button>
    </WizardForm>
  );
}
