import { Check, Copy } from "lucide-react";
import { IconButton } from "../ui/icon-button.tsx";
import { useCopy } from "./use-copy.ts";

/** Copies a message; it appears while the pointer rests on the `group` around it. */
export function CopyButton({ text }: { text: string }) {
  const [state, copy] = useCopy(text);
  return (
    <IconButton
      label="Copy message"
      title="Copy message"
      // The title names it. Beside a label, it would be read out once more.
      aria-label={undefined}
      tooltip={null}
      size="small"
      onClick={copy}
      className="opacity-0 focus-visible:opacity-100 group-hover:opacity-100"
    >
      {state === "copied" ? <Check /> : <Copy />}
    </IconButton>
  );
}
