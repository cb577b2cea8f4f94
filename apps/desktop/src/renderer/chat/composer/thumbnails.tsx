import { X } from "lucide-react";
import type { MobileImage } from "../../../shared/chat-frames.ts";
import { memoByIdentity } from "../../lib/memo.ts";
import { imageAddress } from "../../transcript/pictures/image-address.ts";
import { wheelSideways } from "../wheel-sideways.ts";

interface ThumbnailsProps {
  images: readonly MobileImage[];
  /** What one of them is called: "Attachment" 1, 2 and so on. */
  name: string;
  /** Without it they are only shown. */
  onRemove?: (image: MobileImage) => void;
  disabled?: boolean;
}

/** Put together once: megabytes for every key press would be felt. */
const thumbnailOf = memoByIdentity((image: MobileImage) => ({
  key: crypto.randomUUID(),
  address: imageAddress(image),
}));

export function Thumbnails({ images, name, onRemove, disabled }: ThumbnailsProps) {
  if (images.length === 0) return null;
  return (
    <ul
      onWheel={wheelSideways}
      // With room for what stands out: the pictures' edges, and the buttons with their focus rings.
      className="[scrollbar-width:none] -m-1 flex shrink-0 gap-2.5 overflow-x-auto p-1 pt-2.5 pr-2.5"
    >
      {images.map((image, index) => (
        <li key={thumbnailOf(image).key} className="relative shrink-0">
          <img
            src={thumbnailOf(image).address}
            alt={`${name} ${index + 1}`}
            className="size-12 rounded-control bg-paper object-cover ring-1 ring-line-strong"
          />
          {onRemove && (
            <button
              type="button"
              aria-label={`Remove ${name.toLowerCase()} ${index + 1}`}
              disabled={disabled}
              onClick={() => onRemove(image)}
              className="absolute -top-1.5 -right-1.5 flex size-5 items-center justify-center rounded-full bg-overlay text-ink-muted ring-1 ring-line-strong hover:text-ink disabled:opacity-45"
            >
              <X className="size-3" />
            </button>
          )}
        </li>
      ))}
    </ul>
  );
}
