import { Check, Copy } from "lucide-react";
import { IconButton } from "../ui/icon-button.tsx";
import { truncateText } from "../words/truncate-text.ts";
import { useCopy } from "./use-copy.ts";

/** Copies a message; it appears while the pointer rests on the `group` around it. */
export function CopyButton({ text }: { text: string }) {
  const [state, copy] = useCopy(text);
  return (
    <IconButton
      // A screen reader lists all the page's buttons: without the text they would sound the same.
      label={`Copy message “${truncateText(text.trim(), 40)}”`}
      tooltip="Copy message"
      size="small"
      onClick={copy}
      className="opacity-0 focus-visible:opacity-100 group-hover:opacity-100"
    >
      {state === "copied" ? <Check /> : <Copy />}
    </IconButton>
  );
}
