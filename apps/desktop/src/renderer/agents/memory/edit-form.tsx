import { useRef } from "react";
import type { MemoryEntry, MemoryInput } from "../../../shared/agents.ts";
import { useWrite } from "../../asking/use-write.ts";
import { useDraft } from "../../drafts/drafts.ts";
import { inputOf, useAgentMemoryStore } from "../../hq-state/agent-memory-store.ts";
import { Button } from "../../ui/button.tsx";
import { Dialog } from "../../ui/dialog.tsx";
import { FailureNotice } from "../../ui/failure-notice.tsx";
import { TextArea, TextField } from "../../ui/field.tsx";
import { Select } from "../../ui/select.tsx";
import { memoryTypes } from "./memory-types.ts";

/** The field of an entry's draft. */
export const memoryDraft = (name: string): string => `memory ${name}`;

interface EditFormProps {
  agentId: string;
  entry: MemoryEntry;
  error: string | null;
  /** Also called once the form was left: the entry may be open again, with its old text. */
  onSaved: (input: MemoryInput) => void;
  onClose: () => void;
}

export function EditForm({ agentId, entry, error, onSaved, onClose }: EditFormProps) {
  const { name } = entry;
  const draft = useDraft(`agent:${agentId}`, memoryDraft(name), inputOf(entry));
  const change = (fields: Partial<MemoryInput>) => draft.write({ ...draft.value, ...fields });
  const { busy: saving, run: attempt } = useWrite([name, "saved"]);
  const firstField = useRef<HTMLInputElement>(null);
  const save = async () => {
    const { put } = useAgentMemoryStore.getState();
    if (!(await attempt(() => put(agentId, name, draft.over), onClose))) return;
    onSaved(draft.value);
    draft.letGo();
  };
  const cancel = () => {
    draft.letGo();
    onClose();
  };

  // Save stays on while it runs: switched off, it would drop the focus out of the dialog.
  const actions = (
    <>
      <Button disabled={saving} onClick={cancel}>
        Cancel
      </Button>
      <Button look="primary" aria-busy={saving} className="aria-busy:opacity-60" onClick={save}>
        Save
      </Button>
    </>
  );
  return (
    <Dialog
      open
      closeButton
      width="wide"
      title={<span className="font-mono text-ui">{name}</span>}
      actions={actions}
      // Also during a save, which goes on: an HQ that never answers would lock the whole window.
      onOpenChange={onClose}
      onOpenAutoFocus={(event) => {
        event.preventDefault();
        firstField.current?.focus();
      }}
    >
      <div className="flex gap-3">
        <TextField
          ref={firstField}
          label="Description"
          className="flex-1"
          readOnly={saving}
          value={draft.value.description}
          onChange={(event) => change({ description: event.target.value })}
        />
        <Select
          label="Type"
          disabled={saving}
          value={draft.value.type}
          options={memoryTypes([entry, draft.value])}
          onChange={(type) => change({ type })}
        />
      </div>
      <TextArea
        mono
        label="Content"
        rows={10}
        readOnly={saving}
        value={draft.value.content}
        onChange={(event) => change({ content: event.target.value })}
      />
      <FailureNotice>{error}</FailureNotice>
    </Dialog>
  );
}
