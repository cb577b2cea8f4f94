import { Download, Image, ImageOff } from "lucide-react";
import { type MouseEvent, useState } from "react";
import { IMAGE_MEDIA_TYPES } from "../../../shared/chat-frames.ts";
import { openWebAddress } from "../../lib/web-address.ts";
import { IconButton } from "../../ui/icon-button.tsx";
import { Drawing } from "./drawing.tsx";

/**
 * A picture that an agent put into its text. Merely to load it tells its server whatever the address
 * holds, and the agent may have been talked into that: one from elsewhere waits for a click. So does
 * a drawing: a few lines of it can keep a processor busy for as long as they are shown.
 */
export function DownloadableImage({ src, alt = "" }: { src?: string; alt?: string }) {
  const [wanted, setWanted] = useState<string>();
  const [missing, setMissing] = useState<string>();
  if (src && src !== wanted && !isInline(src)) {
    const { title, name, host } = labelOf(src);
    return (
      <button
        type="button"
        title={title}
        onClick={only(() => setWanted(src))}
        className="inline-flex max-w-full items-center gap-2 rounded-control bg-panel align-middle px-2.5 py-1 text-start text-ui ring-1 ring-line-strong ring-inset hover:bg-overlay"
      >
        <Image className="size-4 shrink-0 text-ink-muted" aria-label="Show picture" />
        <span className="min-w-0">
          {alt || name} <span className="text-ink-muted">{host}</span>
        </span>
      </button>
    );
  }
  if (src && src === missing) {
    return (
      <button
        type="button"
        title={src}
        onClick={only(() => openWebAddress(src))}
        className="inline-flex items-center gap-1.5 text-ink-muted hover:text-ink"
      >
        <ImageOff className="size-4 shrink-0" aria-label="Image not available" />
        {alt}
      </button>
    );
  }
  return (
    <span className="group/image relative my-2 inline-block max-w-full">
      {src && URL.parse(src)?.protocol === "data:" && !isInline(src) ? (
        <Drawing src={src} alt={alt} />
      ) : (
        <img
          src={src}
          alt={alt}
          referrerPolicy="no-referrer"
          onError={() => setMissing(src)}
          className="max-w-full rounded-control"
        />
      )}
      <IconButton
        label="Download image"
        title="Download image"
        tooltip={null}
        onClick={only(() => src && download(src).catch(() => openWebAddress(src)))}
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

function labelOf(src: string): { title?: string; name?: string | undefined; host?: string } {
  if (src.startsWith("data:")) return { name: "Drawing" };
  // A file of the agent's has no host, and this page's own means nothing to the reader.
  const { host, pathname } = URL.parse(src) ?? { host: "", pathname: src };
  return { title: src, name: pathname.split("/").at(-1), host };
}

/** A picture may stand in a link, which its buttons must not open. */
const only = (act: () => unknown) => (event: MouseEvent) => {
  event.preventDefault();
  event.stopPropagation();
  act();
};

/** Rejects where the page may not fetch the image: most sites on the web are closed to it. */
async function download(src: string): Promise<void> {
  // It may not fetch what stands in the address itself either. The browser knows that one's ending.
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
