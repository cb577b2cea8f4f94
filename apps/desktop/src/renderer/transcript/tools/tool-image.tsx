import { useState } from "react";
import type { MobileImage } from "../../../shared/chat-frames.ts";
import { imageAddress } from "../pictures/image-address.ts";
import { Picture } from "../pictures/picture.tsx";

/** A screenshot, small until it is clicked: of that of a whole long page only the beginning shows. */
export function ToolImage({ image }: { image: MobileImage }) {
  const [isLarge, setLarge] = useState(false);
  return (
    <Picture
      src={imageAddress(image)}
      alt="Screenshot"
      className="max-w-full"
      frame={(picture) => (
        <button
          type="button"
          aria-label={isLarge ? "Shrink screenshot" : "Enlarge screenshot"}
          aria-expanded={isLarge}
          onClick={() => setLarge(!isLarge)}
          className={`overflow-hidden rounded-control ring-1 ring-line ${isLarge ? "max-w-full cursor-zoom-out" : "max-h-180 max-w-80 cursor-zoom-in"}`}
        >
          {picture}
        </button>
      )}
    />
  );
}
