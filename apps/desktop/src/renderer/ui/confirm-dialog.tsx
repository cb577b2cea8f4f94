import type { ReactNode } from "react";
import { ipcErrorMessage } from "../lib/ipc-error.ts";
import { useWrite } from "../lib/use-write.ts";
import { Button } from "./button.tsx";
import { Dialog } from "./dialog.tsx";
import { Notice } from "./notice.tsx";

interface ConfirmDialogProps {
  /** For whoever has left meanwhile, if it failed: "Juno could not be removed". */
  what: string;
  title: ReactNode;
  description?: ReactNode;
  children?: ReactNode;
  confirmLabel: string;
  /** On the button while the work runs. */
  busyLabel?: string;
  cancelLabel?: string;
  look?: "danger" | "primary";
  /** Once it has succeeded the dialog closes; a failure is said inside it. */
  onConfirm: () => unknown;
  failureText?: (error: unknown) => string;
  onClose: () => void;
}

/** Asks before what can't be taken back, with the focus on the safe answer. Open while mounted. */
export function ConfirmDialog({
  what,
  title,
  description,
  children,
  confirmLabel,
  busyLabel = confirmLabel,
  cancelLabel = "Cancel",
  look = "danger",
  onConfirm,
  failureText = ipcErrorMessage,
  onClose,
}: ConfirmDialogProps) {
  const { busy, failure, run } = useWrite(what, failureText);
  const confirm = () =>
    run(async () => {
      await onConfirm();
    }, onClose);

  return (
    <Dialog
      open
      onOpenChange={() => busy || onClose()}
      title={title}
      description={description}
      actions={
        <>
          <Button disabled={busy} onClick={onClose}>
            {cancelLabel}
          </Button>
          <Button look={look} busy={busy} onClick={confirm}>
            {busy ? busyLabel : confirmLabel}
          </Button>
        </>
      }
    >
      {children}
      {failure && (
        <Notice tone="bad" role="alert">
          {failure}
        </Notice>
      )}
    </Dialog>
  );
}
