import { Paperclip } from "lucide-react";
import { useRef } from "react";
import { IconButton } from "../../ui/icon-button.tsx";
import { ACCEPTED_IMAGES } from "./images.ts";

interface AttachButtonProps {
  label: string;
  tooltip: string;
  disabled: boolean;
  onFiles: (files: readonly File[]) => void;
}

export function AttachButton({ label, tooltip, disabled, onFiles }: AttachButtonProps) {
  const picker = useRef<HTMLInputElement>(null);
  return (
    <>
      <IconButton
        label={label}
        tooltip={tooltip}
        disabled={disabled}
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
