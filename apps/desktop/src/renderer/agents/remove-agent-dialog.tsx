import { useEffect } from "react";
import type { AgentRecord } from "../../shared/agents.ts";
import { ipcErrorMessage } from "../asking/ipc-error.ts";
import { channelsTo, useChannelsStore } from "../hq-state/channels-store.ts";
import { ConfirmDialog } from "../ui/confirm-dialog.tsx";
import { listInWords } from "../words/list-in-words.ts";

interface RemoveAgentDialogProps {
  agent: AgentRecord;
  onRemove: () => Promise<void>;
  onClose: () => void;
}

export function RemoveAgentDialog({ agent, onRemove, onClose }: RemoveAgentDialogProps) {
  const { id, name } = agent;
  const channels = useChannelsStore((state) => state.channels);
  useEffect(() => void useChannelsStore.getState().refreshChannels(), []);
  const apps = channelsTo(channels, id).map((channel) => `“${channel.name}”`);

  return (
    <ConfirmDialog
      wish={[name, "removed"]}
      title={`Remove ${name}?`}
      description="This removes the agent from the HQ."
      confirmLabel="Remove"
      failureText={(failure) => `Could not remove the agent. ${ipcErrorMessage(failure)}`}
      onConfirm={onRemove}
      onClose={onClose}
    >
      <p className="text-ink-muted">
        This also deletes its routines, memories, skills and browser profiles. Anything that still
        waits for your answer is dropped. Its chats stay in the archive.
      </p>
      {apps.length > 0 && (
        <p className="wrap-anywhere text-warn">
          {name} answers in {listInWords(apps)}. After this, nobody does until you choose another
          agent in Settings &gt; Messaging Apps.
        </p>
      )}
    </ConfirmDialog>
  );
}
