import { Check, ShieldCheck } from "lucide-react";
import { bringIntoView } from "../../ui/bring-into-view.ts";
import { Button } from "../../ui/button.tsx";
import { ReadableAddressNote } from "../readable-address-note.tsx";
import type { RelayForm } from "./forms.ts";
import type { ConnectionWizard } from "./use-connection-wizard.ts";
import { type FormField, WizardForm } from "./wizard-form.tsx";

const FIELDS: readonly FormField<RelayForm>[] = [
  { field: "name", label: "HQ name", placeholder: "production-hq" },
  { field: "managementBaseUrl", label: "Management URL", placeholder: "https://hq.relay.example" },
  { field: "chatBaseUrl", label: "Chat URL", placeholder: "wss://hq.relay.example" },
  { field: "managementToken", label: "Management token", type: "password" },
  { field: "chatToken", label: "Chat token", type: "password" },
  { field: "relayCredential", label: "Relay credential", type: "password" },
];

/** Enter does what is next: it tests the details, and uses them once they have passed. */
export function ExistingStep({ wizard, onBack }: { wizard: ConnectionWizard; onBack: () => void }) {
  const { running, isTested } = wizard;
  return (
    <WizardForm
      label="Connect existing HQ"
      fields={FIELDS}
      form={wizard.relay}
      onEdit={wizard.editRelay}
      onBack={onBack}
      onSubmit={isTested ? wizard.save : wizard.test}
    >
      <ReadableAddressNote addresses={[wizard.relay.managementBaseUrl, wizard.relay.chatBaseUrl]} />
      <div className="mt-1 flex flex-wrap gap-2">
        <Button
          type={isTested ? "button" : "submit"}
          disabled={running !== null}
          busy={running === "test"}
          onClick={(event) => {
            event.preventDefault();
            wizard.test();
          }}
        >
          {running !== "test" && <ShieldCheck />}
          Test connection
        </Button>
        <Button
          type={isTested ? "submit" : "button"}
          look="primary"
          disabled={running !== null || !isTested}
          busy={running === "save"}
        >
          Use this HQ
        </Button>
      </div>
      {isTested && (
        <p
          ref={bringIntoView}
          role="status"
          className="flex scroll-my-6 items-center gap-1.5 text-good text-small"
        >
          <Check className="size-4" />
          Connection looks good
        </p>
      )}
    </WizardForm>
  );
}
