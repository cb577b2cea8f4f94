import { useState } from "react";
import type { RuntimeProvider } from "../../shared/models.ts";
import { Dialog } from "../ui/dialog.tsx";
import { TextField } from "../ui/field.tsx";
import { RadioGroup } from "../ui/radio-group.tsx";
import { ProviderConnectPanel } from "./provider-connect-panel.tsx";

interface ProviderConnectModalProps {
  provider: RuntimeProvider;
  /** The name that the dialog begins with. */
  keyName?: string | undefined;
  isNew?: boolean;
  /** The name is chosen among these, not typed. */
  keyChoices?: readonly string[] | undefined;
  methods?: "all" | "key" | "oauth";
  onClose: () => void;
  onSaved: (keyName: string) => void;
}

/** Connects a provider under a key name. It is open for as long as its caller shows it. */
export function ProviderConnectModal({
  provider,
  keyName = "",
  isNew = false,
  keyChoices,
  methods = "all",
  onClose,
  onSaved,
}: ProviderConnectModalProps) {
  const [name, setName] = useState(keyName);
  const question = `Which ${provider.label} key failed?`;
  const nameField = keyChoices ? (
    <div className="flex flex-col gap-3">
      <div>
        <p className="font-medium text-body">{question}</p>
        <p className="text-ink-muted">
          orvanta could not tell. The new key replaces the one you choose.
        </p>
      </div>
      <RadioGroup
        label={question}
        value={name}
        options={keyChoices.map((choice) => ({ value: choice, label: choice }))}
        onChange={setName}
      />
    </div>
  ) : (
    <TextField
      label="Key name"
      autoFocus={!keyName}
      placeholder="Key name (e.g. default, high-volume)"
      autoComplete="off"
      spellCheck={false}
      value={name}
      onChange={(event) => setName(event.target.value)}
    />
  );

  return (
    <Dialog
      open
      onOpenChange={onClose}
      title={`Connect to ${provider.label}`}
      titleHidden
      closeButton
      keepsKeys
    >
      <ProviderConnectPanel
        provider={provider}
        keyName={name}
        // A name typed over the proposed one may be another key's, which isn't to be replaced unasked.
        isNew={isNew || (!keyChoices && name.trim() !== keyName)}
        methods={methods}
        extraFields={nameField}
        onConnected={() => onSaved(name.trim())}
        onCancel={onClose}
      />
    </Dialog>
  );
}
