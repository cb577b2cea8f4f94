import { type FormEvent, type RefObject, useState } from "react";
import { useWrite } from "../../../asking/use-write.ts";
import { useDraft } from "../../../drafts/drafts.ts";
import { useFocusAfter } from "../../../hands/use-focus-after.ts";
import { readHqName } from "../../../hq-state/hq-name.ts";
import { api } from "../../../lib/api.ts";
import { Button } from "../../../ui/button.tsx";
import { FailureLine } from "../../../ui/failure-line.tsx";
import { TextField } from "../../../ui/field.tsx";
import { onLeave } from "../../../ui/name-field.tsx";

interface HqNameProps {
  saved: string;
  /** The name belongs to the HQ's registration, of which nothing is known at first. */
  canRename: boolean | undefined;
  onRenamed: (name: string) => void;
  fieldRef: RefObject<HTMLInputElement | null>;
}

export function HqName({ saved, canRename, onRenamed, fieldRef }: HqNameProps) {
  const draft = useDraft("hq", "name", saved);
  const [wasSaved, setWasSaved] = useState(false);
  const { busy, failure, run } = useWrite(["The name of the HQ", "saved"]);
  // With the name saved, its button stays off.
  useFocusAfter(busy, fieldRef);
  const name = draft.value.trim();
  const canSave = canRename && name !== "" && name !== saved;

  const submit = (event: FormEvent) => {
    event.preventDefault();
    if (!canSave) return;
    run(async () => {
      await api.hqRename(name);
      onRenamed(name);
      readHqName();
      draft.letGo();
      setWasSaved(true);
    });
  };

  return (
    <form onSubmit={submit} className="mb-1 flex flex-col gap-2">
      <div className="flex items-center gap-2">
        <TextField
          ref={fieldRef}
          compact
          label="Name of this HQ"
          labelHidden
          className="min-w-0 basis-72"
          value={canRename === false ? saved : draft.value}
          disabled={busy || canRename === false}
          onChange={(event) => {
            draft.write(event.target.value);
            setWasSaved(false);
          }}
          onBlur={onLeave(() => name === "" && draft.letGo())}
        />
        <Button type="submit" disabled={!canSave} busy={busy}>
          Save
        </Button>
        <span role="status" className="text-good text-small">
          {wasSaved && "Saved."}
        </span>
      </div>
      <FailureLine>{failure}</FailureLine>
    </form>
  );
}
