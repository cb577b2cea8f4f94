import { useId } from "react";
import { useStore } from "zustand";
import { Button } from "../../ui/button.tsx";
import { inputClass } from "../../ui/field.tsx";
import { TextBox } from "../../ui/text-box.tsx";
import { AttachButton } from "../composer/attach-button.tsx";
import { ImageProblem } from "../composer/composer-problems.tsx";
import { addImageFiles, type DraftStore, isComplete, removeImage } from "../composer/draft.ts";
import { Thumbnails } from "../composer/thumbnails.tsx";
import { useMaxImages } from "../composer/use-max-images.ts";

interface FollowUpEditorProps {
  draft: DraftStore;
  position: string;
  isSaving: boolean;
  onSave: () => void;
  onCancel: () => void;
}

/** It can be written in while it is being saved. */
export function FollowUpEditor({
  draft,
  position,
  isSaving,
  onSave,
  onCancel,
}: FollowUpEditorProps) {
  const maxImages = useMaxImages();
  const fileField = useId();
  const state = useStore(draft);
  const { text, images, reading } = state;
  return (
    <div data-takes-files={fileField} className="flex min-w-0 flex-1 flex-col gap-2 py-1">
      <TextBox
        aria-label={`Edit Follow Up text, ${position}`}
        rows={2}
        value={text}
        onChange={({ currentTarget }) => draft.setState({ text: currentTarget.value })}
        className={`${inputClass} field-sizing-content max-h-40 min-h-16 resize-none py-2`}
      />
      <Thumbnails
        images={images}
        name="Editor attachment"
        disabled={isSaving}
        onRemove={(image) => removeImage(draft, image)}
      />
      <ImageProblem draft={draft} maxImages={maxImages} />
      <div className="flex items-center gap-2">
        <AttachButton
          id={fileField}
          label="Attach images to Follow Up"
          tooltip="Attach images to Follow Up"
          disabled={false}
          onFiles={(files) => addImageFiles(draft, files, maxImages)}
        />
        <Button
          look="quiet"
          size="small"
          className="ml-auto"
          disabled={isSaving}
          onClick={onCancel}
        >
          Cancel edit
        </Button>
        <Button
          look="primary"
          size="small"
          busy={isSaving}
          disabled={!isComplete(state, maxImages) || reading.length > 0}
          onClick={onSave}
        >
          {isSaving ? "Saving…" : "Save Follow Up"}
        </Button>
      </div>
    </div>
  );
}
