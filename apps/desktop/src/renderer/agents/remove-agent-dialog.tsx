import { ConfirmDialog } from "../ui/confirm-dialog.tsx";
import { actionFailure } from "./agent-status.ts";

interface RemoveAgentDialogProps {
  name: string;
  onRemove: () => Promise<void>;
  onClose: () => void;
}

export function RemoveAgentDialog({ name, onRemove, onClose }: RemoveAgentDialogProps) {
  return (
    <ConfirmDialog
      what={`${name} could not be removed`}
      title={`Remove ${name}?`}
      description="This removes the agent from the HQ."
      confirmLabel="Remove"
      failureText={(failure) => actionFailure("remove", failure)}
      onConfirm={onRemove}
      onClose={onClose}
    />
  );
}
