import { Button } from "../../ui/button.tsx";

interface RowStripsProps {
  title: string;
  deleting: boolean;
  error: string | null;
  onConfirmDelete: () => void;
  onCancelDelete: () => void;
}

/** What a chat's row has to ask or to say, right under it. */
export function RowStrips({
  title,
  deleting,
  error,
  onConfirmDelete,
  onCancelDelete,
}: RowStripsProps) {
  return (
    <>
      {deleting && (
        <div className="my-1 flex flex-col gap-2 rounded-control bg-raised p-2 text-small ring-1 ring-line ring-inset">
          <p className="line-clamp-3 break-words">Delete "{title}"?</p>
          <div className="flex gap-1.5">
            <Button look="danger" size="small" onClick={onConfirmDelete}>
              Delete
            </Button>
            <Button look="quiet" size="small" onClick={onCancelDelete}>
              Cancel
            </Button>
          </div>
        </div>
      )}
      {error && (
        <p role="alert" className="px-2 pt-0.5 pb-1.5 text-bad text-small">
          {error}
        </p>
      )}
    </>
  );
}
