import { type FormEvent, type RefObject, useId, useState } from "react";
import { useAgentsStore } from "../../hq-state/agents-store.ts";
import { ipcErrorMessage } from "../../lib/ipc-error.ts";
import { untilKnown } from "../../lib/outcome-unknown.ts";
import { useIsShown } from "../../lib/use-is-shown.ts";
import { Button } from "../../ui/button.tsx";
import { Dialog } from "../../ui/dialog.tsx";
import { TextField } from "../../ui/field.tsx";

interface RemoteFolderDialogProps {
  agentId: string;
  folder: string;
  onClose: () => void;
  /** Gets the focus back: the menu item that opened the dialog is gone by then. */
  opener: RefObject<HTMLElement | null>;
}

/** Asks for the path of an agent's folder where the HQ runs on another computer. */
export function RemoteFolderDialog({ agentId, folder, onClose, opener }: RemoteFolderDialogProps) {
  const [typed, setTyped] = useState(folder);
  const [isSaving, setSaving] = useState(false);
  const [failure, setFailure] = useState<string | null>(null);
  const formId = useId();
  const isShown = useIsShown();
  const workspace = typed.trim();

  async function save(event: FormEvent): Promise<void> {
    event.preventDefault();
    setSaving(true);
    setFailure(null);
    try {
      // Who doesn't want to wait for an HQ that is away may leave.
      await untilKnown(useAgentsStore.getState().updateAgent(agentId, { workspace }), (reason) => {
        setFailure(reason);
        setSaving(false);
      });
      if (isShown()) onClose();
    } catch (error) {
      setFailure(ipcErrorMessage(error));
      setSaving(false);
    }
  }

  return (
    <Dialog
      open
      // It stays until the HQ has answered, or a refusal would be told to nobody.
      onOpenChange={() => isSaving || onClose()}
      onCloseAutoFocus={() => opener.current?.focus()}
      title="Working Directory"
      keepsKeys
      actions={
        <>
          <Button disabled={isSaving} onClick={onClose}>
            Cancel
          </Button>
          <Button type="submit" form={formId} look="primary" busy={isSaving} disabled={!workspace}>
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
          readOnly={isSaving}
          error={failure}
          onChange={({ target }) => setTyped(target.value)}
        />
      </form>
    </Dialog>
  );
}
