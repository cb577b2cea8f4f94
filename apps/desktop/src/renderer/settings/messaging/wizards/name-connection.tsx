import { type ReactNode, useEffect, useState } from "react";
import { channelNameFault, freeChannelName } from "../../../../shared/channel-names.ts";
import { useChannelsStore } from "../../../hq-state/channels-store.ts";
import { TextField } from "../../../ui/field.tsx";
import { WizardStep } from "./wizard-parts.tsx";

export interface ConnectionName {
  readonly name: string;
  /** Why the HQ wouldn't take it. */
  readonly fault: string | null;
  /** Null goes back to the proposal. */
  readonly setName: (name: string | null) => void;
}

/** Until the user types a name, the proposed one with a number that makes it a free one. */
export function useConnectionName(proposal: string): ConnectionName {
  const { channels, loadChannels } = useChannelsStore();
  const [typed, setName] = useState<string | null>(null);
  useEffect(() => void loadChannels(), [loadChannels]);

  const taken = channels.map((channel) => channel.name);
  const name = typed ?? freeChannelName(proposal, taken);
  return { name, setName, fault: channelNameFault(name, taken) };
}

interface NameConnectionProps {
  connection: ConnectionName;
  label: string;
  placeholder: string;
  children: ReactNode;
  onNext: () => void;
  onBack: () => void;
}

export function NameConnection(props: NameConnectionProps) {
  const { connection, label, placeholder, children, onNext, onBack } = props;
  const { name, fault, setName } = connection;
  return (
    <WizardStep
      title="Name this connection"
      onBack={onBack}
      onNext={fault === null ? onNext : undefined}
    >
      {children}
      <TextField
        autoFocus
        label={label}
        placeholder={placeholder}
        error={name.trim() && fault}
        value={name}
        onChange={(event) => setName(event.target.value)}
      />
    </WizardStep>
  );
}
