import { type FormEvent, useId, useState } from "react";
import { useWrite } from "../../asking/use-write.ts";
import { Button } from "../../ui/button.tsx";
import { Dialog } from "../../ui/dialog.tsx";
import { TextField } from "../../ui/field.tsx";
import { changeFolder, sayFolderChanged } from "./changes.ts";

interface RemoteFolderDialogProps {
  agentId: string;
  folder: string;
  onClose: () => void;
}

/** Asks for the path of an agent's folder where the HQ runs on another computer. */
export function RemoteFolderDialog({ agentId, folder, onClose }: RemoteFolderDialogProps) {
  const [typed, setTyped] = useState(folder);
  const { busy, failure, run } = useWrite(["The folder", "changed"]);
  // An HQ that is away may answer late: once that is said, the dialog can be closed.
  const mustStay = busy && failure === null;
  const formId = useId();
  const workspace = typed.trim();

  const save = (event: FormEvent) => {
    event.preventDefault();
    run(
      () => changeFolder(agentId, workspace),
      () => {
        onClose();
        sayFolderChanged();
      },
    );
  };

  return (
    <Dialog
      open
      onOpenChange={() => mustStay || onClose()}
      title="Working Directory"
      keepsKeys
      actions={
        <>
          <Button disabled={mustStay} onClick={onClose}>
            Cancel
          </Button>
          <Button type="submit" form={formId} look="primary" busy={busy} disabled={!workspace}>
            Save
          </Button>
        </>
      }
    >
      <form id={formId} onSubmit={save}>
        <TextField
          label="Folder on your HQ's computer"
          spellCheck={false}
          value={typed}
          readOnly={busy}
          error={failure}
          onChange={({ target }) => setTyped(target.value)}
        />
      </form>
    </Dialog>
  );
}
