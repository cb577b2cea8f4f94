import type { ReactNode } from "react";
import { useIsLocalHq } from "../hq-state/use-hq-capability.ts";
import { Button } from "../ui/button.tsx";
import { TextField } from "../ui/field.tsx";

interface WorkspaceFieldProps {
  label: string;
  labelHidden?: boolean;
  placeholder: string;
  /** Empty: the HQ chooses the folder. */
  value: string;
  onType: (path: string) => void;
  onBrowse: () => void;
  /** The control that empties it, shown while there is something to empty. */
  reset: ReactNode;
}

/** An agent's folder. On a remote HQ it is typed: the system's chooser knows only this computer. */
export function WorkspaceField({ onType, onBrowse, reset, ...field }: WorkspaceFieldProps) {
  const isLocal = useIsLocalHq();
  return (
    <div className="flex flex-wrap items-end gap-2">
      <TextField
        compact
        className="min-w-40 flex-1"
        spellCheck={false}
        readOnly={isLocal}
        onChange={(event) => onType(event.target.value)}
        {...field}
      />
      {isLocal && <Button onClick={() => onBrowse()}>Browse…</Button>}
      {field.value && reset}
    </div>
  );
}
