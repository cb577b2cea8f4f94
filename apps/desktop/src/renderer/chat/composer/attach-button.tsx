import { Paperclip } from "lucide-react";
import { useRef } from "react";
import { IconButton } from "../../ui/icon-button.tsx";
import { ACCEPTED_IMAGES } from "./images.ts";

interface AttachButtonProps {
  /** Of the file field, for the place around that takes files for it. */
  id: string;
  label: string;
  tooltip: string;
  disabled: boolean;
  onFiles: (files: readonly File[]) => void;
}

export function AttachButton({ id, label, tooltip, disabled, onFiles }: AttachButtonProps) {
  const picker = useRef<HTMLInputElement>(null);
  return (
    <>
      <IconButton
        label={label}
        tooltip={tooltip}
        disabled={disabled}
        // Something is held over the place that takes it.
        className="[&:has(+[data-waits])]:bg-brand [&:has(+[data-waits])]:text-on-brand"
        onClick={({ currentTarget }) => {
          picker.current?.click();
          // After choosing, the user writes on. On this button each space would open the picker again.
          currentTarget.closest(":has(textarea)")?.querySelector("textarea")?.focus();
        }}
      >
        <Paperclip />
      </IconButton>
      <input
        ref={picker}
        id={id}
        type="file"
        hidden
        multiple
        accept={ACCEPTED_IMAGES}
        aria-label={tooltip}
        disabled={disabled}
        onChange={({ currentTarget }) => {
          onFiles([...(currentTarget.files ?? [])]);
          // The same file can be picked again.
          currentTarget.value = "";
        }}
      />
    </>
  );
}
