import { type FormEvent, useState } from "react";
import { useWrite } from "../../asking/use-write.ts";
import { useFocusAfter } from "../../hands/use-focus-after.ts";
import { api } from "../../lib/api.ts";
import { track } from "../../lib/usage.ts";
import { Button } from "../../ui/button.tsx";
import { TextField } from "../../ui/field.tsx";
import { useProposal } from "../../ui/name-field.tsx";
import { HqAtNight } from "../../ui/pixel-scenes.tsx";
import { Screen, ScreenHeading } from "../../ui/screen.tsx";
import type { StepEnd } from "../setup-steps.ts";

interface HqReadyProps {
  readonly initialName: string;
  readonly onEnd: (how: StepEnd) => void;
}

export function HqReady({ initialName, onEnd }: HqReadyProps) {
  const [name, setName] = useState(initialName);
  const { busy: isSaving, failure: error, run } = useWrite(["The name of the HQ", "saved"]);
  const field = useProposal(initialName);
  useFocusAfter(isSaving, field);

  const save = (event: FormEvent) => {
    event.preventDefault();
    run(async () => {
      const newName = name.trim();
      // A name that could not be saved may have reached the account all the same.
      if (newName && (newName !== initialName || error)) await api.hqRename(newName);
      track("setup_step", { step: "hq", result: "ok" });
      onEnd("done");
    });
  };

  return (
    <Screen>
      <HqAtNight />
      <ScreenHeading title="Your HQ is ready" />
      <form onSubmit={save} className="flex flex-col gap-5">
        <TextField
          ref={field}
          label="Name of this HQ"
          hint="Your phone and your web browser show this name. You can change it in Settings."
          error={error}
          autoFocus
          disabled={isSaving}
          value={name}
          onChange={(event) => setName(event.target.value)}
        />
        <Button type="submit" look="primary" size="large" busy={isSaving}>
          Continue
        </Button>
      </form>
    </Screen>
  );
}
