import { Download, ImageOff } from "lucide-react";
import { useState } from "react";
import { IMAGE_MEDIA_TYPES } from "../../../shared/chat-frames.ts";
import { isWebAddress } from "../../../shared/web-address.ts";
import { openWebAddress } from "../../lib/web-address.ts";
import { IconButton } from "../../ui/icon-button.tsx";
import { Drawing } from "../pictures/drawing.tsx";
import { only, Picture, PictureButton } from "../pictures/picture.tsx";

/**
 * A picture that an agent put into its text. Merely to load it tells its server whatever the address
 * holds, and the agent may have been talked into that: one from elsewhere waits for a click. So does
 * a drawing: a few lines of it can keep a processor busy for as long as they are shown.
 */
export function DownloadableImage({ src: written = "", alt = "" }: { src?: string; alt?: string }) {
  const src = written.startsWith("//") ? `https:${written}` : written;
  const isDrawing = src.startsWith("data:") && !isInline(src);
  const { host, pathname } = (!isDrawing && URL.parse(src)) || { host: "", pathname: src };
  const name = alt || (isDrawing ? "Drawing" : pathname.split("/").at(-1));
  const [wanted, setWanted] = useState<string>();
  const [missing, setMissing] = useState<string>();
  // Any other address is a file's, and may name a computer that the system would sign in to.
  if (src === missing || !(src.startsWith("data:") || isWebAddress(src))) {
    return (
      <button
        type="button"
        title={src}
        onClick={only(() => openWebAddress(src))}
        className="inline-flex items-center gap-1.5 text-ink-muted hover:text-ink"
      >
        <ImageOff className="size-4 shrink-0" aria-hidden="true" />
        Image not available {name}
      </button>
    );
  }
  if (src !== wanted && !isInline(src)) {
    return (
      <PictureButton
        title={isDrawing ? undefined : src}
        host={host}
        name={name}
        onClick={() => setWanted(src)}
      />
    );
  }
  return (
    <span className="group/image relative my-2 inline-block max-w-full">
      {isDrawing ? (
        <Drawing src={src} alt={alt} />
      ) : (
        <Picture
          src={src}
          alt={alt}
          onError={() => setMissing(src)}
          className="max-w-full rounded-control"
        />
      )}
      <IconButton
        label="Download image"
        title="Download image"
        tooltip={null}
        onClick={only(() => download(src).catch(() => openWebAddress(src)))}
        className="absolute top-2 right-2 bg-overlay text-ink opacity-0 shadow-popover hover:bg-raised focus-visible:opacity-100 group-hover/image:opacity-100"
      >
        <Download />
      </IconButton>
    </span>
  );
}

/** Made of pixels, and in the text itself. */
const isInline = (src: string): boolean =>
  IMAGE_MEDIA_TYPES.some((type) => src.startsWith(`data:${type};`));

/** Rejects where the page may not fetch the image: most sites on the web are closed to it. */
async function download(src: string): Promise<void> {
  // The page may not fetch such an address either. The browser saves it, and knows the file's ending.
  if (src.startsWith("data:")) return save(src, "image");
  const { pathname } = new URL(src, document.baseURI);
  const answer = await fetch(src);
  if (!answer.ok) throw new Error(`The image's server answered ${answer.status}`);
  const file = URL.createObjectURL(await answer.blob());
  save(file, pathname.split("/").at(-1) || "image.png");
  URL.revokeObjectURL(file);
}

function save(address: string, name: string): void {
  const link = document.createElement("a");
  link.href = address;
  link.download = name;
  link.click();
}
