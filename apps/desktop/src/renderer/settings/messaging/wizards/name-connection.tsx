import { type ReactNode, useEffect } from "react";
import { channelNameFault, freeChannelName } from "../../../../shared/channel-names.ts";
import { useChannelsStore } from "../../../hq-state/channels-store.ts";
import { TextField } from "../../../ui/field.tsx";
import { useProposal } from "../../../ui/name-field.tsx";
import { WizardStep } from "./wizard-parts.tsx";

export interface ConnectionName {
  readonly name: string;
  readonly proposal: string;
  /** Why the HQ wouldn't take it. */
  readonly fault: string | null;
}

/** Until the user types a name, the proposed one with a number that makes it a free one. */
export function useConnectionName(typed: string | null, app: string): ConnectionName {
  const { channels, loadChannels } = useChannelsStore();
  useEffect(() => void loadChannels(), [loadChannels]);

  const taken = channels.map((channel) => channel.name);
  const proposal = freeChannelName(app, taken);
  const name = typed ?? proposal;
  return { name, proposal, fault: channelNameFault(name, taken) };
}

interface NameConnectionProps {
  connection: ConnectionName;
  label: string;
  placeholder: string;
  children: ReactNode;
  onChange: (name: string) => void;
  onNext: () => void;
  onBack: () => void;
}

export function NameConnection(props: NameConnectionProps) {
  const { connection, label, placeholder, children, onChange, onNext, onBack } = props;
  const { name, proposal, fault } = connection;
  const field = useProposal(proposal);
  return (
    <WizardStep
      title="Name this connection"
      onBack={onBack}
      onNext={fault === null ? onNext : undefined}
    >
      {children}
      <TextField
        ref={field}
        autoFocus
        label={label}
        placeholder={placeholder}
        error={name.trim() && fault}
        value={name}
        onChange={(event) => onChange(event.target.value)}
      />
    </WizardStep>
  );
}
