import { useRef, useState } from "react";
import type { MemoryEntry, MemoryInput } from "../../../shared/agents.ts";
import { useWrite } from "../../lib/use-write.ts";
import { Button } from "../../ui/button.tsx";
import { Dialog } from "../../ui/dialog.tsx";
import { TextArea, TextField } from "../../ui/field.tsx";
import { Notice } from "../../ui/notice.tsx";
import { Select } from "../../ui/select.tsx";
import { TYPE_LABEL, TYPE_ORDER } from "./memory-types.ts";

const TYPES = TYPE_ORDER.map((value) => ({ value, label: TYPE_LABEL[value] }));

interface EditFormProps {
  entry: MemoryEntry;
  error: string | null;
  onSave: (input: MemoryInput) => Promise<void>;
  onClose: () => void;
}

export function EditForm({ entry, error, onSave, onClose }: EditFormProps) {
  const [description, setDescription] = useState(entry.description);
  const [type, setType] = useState(entry.type);
  const [content, setContent] = useState(entry.content ?? "");
  const { busy: saving, run: attempt } = useWrite(`${entry.name} could not be saved`);
  const firstField = useRef<HTMLInputElement>(null);
  const save = () => attempt(() => onSave({ description, type, content }), onClose);

  // Save stays on while it runs: switched off, it would drop the focus out of the dialog.
  const actions = (
    <>
      <Button disabled={saving} onClick={onClose}>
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
      title={<span className="wrap-anywhere font-mono text-ui">{entry.name}</span>}
      actions={actions}
      // Until the HQ has answered, the text is only here.
      onOpenChange={() => saving || onClose()}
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
          value={description}
          onChange={(event) => setDescription(event.target.value)}
        />
        <Select label="Type" disabled={saving} value={type} options={TYPES} onChange={setType} />
      </div>
      <TextArea
        mono
        label="Content"
        rows={10}
        readOnly={saving}
        value={content}
        onChange={(event) => setContent(event.target.value)}
      />
      {error !== null && (
        <Notice tone="bad" role="alert" className="wrap-anywhere">
          {error}
        </Notice>
      )}
    </Dialog>
  );
}
