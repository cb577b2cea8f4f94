import { Download, ImageOff } from "lucide-react";
import { useState } from "react";
import { openWebAddress } from "../../lib/web-address.ts";
import { IconButton } from "../../ui/icon-button.tsx";

export function DownloadableImage({ src, alt = "" }: { src?: string; alt?: string }) {
  const [missing, setMissing] = useState<string>();
  if (src && src === missing) {
    return (
      <button
        type="button"
        title={src}
        onClick={() => openWebAddress(src)}
        className="inline-flex items-center gap-1.5 text-ink-muted hover:text-ink"
      >
        <ImageOff className="size-4 shrink-0" aria-label="Image not available" />
        {alt}
      </button>
    );
  }
  return (
    <span className="group/image relative my-2 inline-block max-w-full">
      <img
        src={src}
        alt={alt}
        onError={() => setMissing(src)}
        className="max-w-full rounded-control"
      />
      <IconButton
        label="Download image"
        title="Download image"
        tooltip={null}
        onClick={() => src && download(src).catch(() => openWebAddress(src))}
        className="absolute top-2 right-2 bg-overlay text-ink opacity-0 shadow-popover hover:bg-raised focus-visible:opacity-100 group-hover/image:opacity-100"
      >
        <Download />
      </IconButton>
    </span>
  );
}

/** Rejects where the page may not fetch the image: most sites on the web are closed to it. */
async function download(src: string): Promise<void> {
  const { pathname } = new URL(src, document.baseURI);
  const answer = await fetch(src);
  if (!answer.ok) throw new Error(`The image's server answered ${answer.status}`);
  const file = URL.createObjectURL(await answer.blob());
  const link = document.createElement("a");
  link.href = file;
  link.download = pathname.split("/").at(-1) || "image.png";
  link.click();
  URL.revokeObjectURL(file);
}
