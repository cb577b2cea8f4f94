import type { ReactNode } from "react";
import { ipcErrorMessage } from "../asking/ipc-error.ts";
import type { Wish } from "../asking/use-refusal.ts";
import { useWrite } from "../asking/use-write.ts";
import { Dialog } from "./dialog.tsx";
import { FailureNotice } from "./failure-notice.tsx";
import { Answers } from "./question.tsx";

interface ConfirmDialogProps {
  /** For a toast, should it fail once the dialog has closed: "Juno could not be removed". */
  wish: Wish;
  title: ReactNode;
  description?: ReactNode;
  closeButton?: boolean;
  children?: ReactNode;
  confirmLabel: string;
  /** On the button while the work runs. */
  busyLabel?: string;
  look?: "danger" | "primary";
  /** Why it can't be done now. */
  unavailable?: string | undefined;
  /** Once it has succeeded the dialog closes; a failure is said inside it. */
  onConfirm: () => unknown;
  failureText?: (error: unknown) => string;
  onClose: () => void;
}

/** Asks before what can't be taken back. Open while mounted. */
export function ConfirmDialog({
  wish,
  title,
  description,
  closeButton = false,
  children,
  confirmLabel,
  busyLabel = confirmLabel,
  look = "danger",
  unavailable,
  onConfirm,
  failureText = ipcErrorMessage,
  onClose,
}: ConfirmDialogProps) {
  const { busy, failure, run } = useWrite(wish, failureText);
  const confirm = () =>
    run(async () => {
      await onConfirm();
    }, onClose);

  return (
    <Dialog
      open
      // What was sent goes on. An HQ that doesn't answer would lock the whole window, also what starts it.
      onOpenChange={onClose}
      title={title}
      description={description}
      closeButton={closeButton}
      actions={
        <Answers
          look={look}
          yes={busy ? busyLabel : confirmLabel}
          busy={busy}
          unavailable={unavailable}
          onYes={confirm}
          onNo={onClose}
        />
      }
    >
      {children}
      <FailureNotice>{failure}</FailureNotice>
    </Dialog>
  );
}
