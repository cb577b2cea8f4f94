import { Image } from "lucide-react";
import { type MouseEvent, type ReactNode, useState } from "react";
import { cx } from "../../ui/cx.ts";
import { Drawing } from "./drawing.tsx";

interface PictureProps {
  src: string;
  alt: string;
  className?: string;
  onError?: () => void;
  /** What stands around the picture, but not around the button in place of one that waits. */
  frame?: (picture: ReactNode) => ReactNode;
}

/** A picture of more pixels (160 MB) is unpacked by the page's own thread, which stands still meanwhile. */
const MOST_PIXELS = 40_000_000;
/** The same for a moving picture, which is unpacked anew for each of its frames. */
const MOST_MOVING_PIXELS = 4_000_000;

/**
 * A picture from outside: a small file may unfold to anything. The browser reads its size first, and
 * unpacks only what it shows. A huge one waits for a click, and is then drawn beside the page.
 */
export function Picture({ src, alt, className, onError, frame = asItIs }: PictureProps) {
  const [read, setRead] = useState<{ src: string; size: Size; isHuge: boolean }>();
  const [wanted, setWanted] = useState<string>();
  const isRead = read?.src === src;
  const readSize = ({ naturalWidth: width, naturalHeight: height }: HTMLImageElement) => {
    if (isRead) return;
    const pixels = width * height;
    const isHuge = pixels > MOST_PIXELS || (pixels > MOST_MOVING_PIXELS && mayMove(src));
    setRead({ src, size: [width, height], isHuge });
  };

  if (isRead && read.isHuge) {
    if (wanted === src) return frame(<Drawing src={src} alt={alt} size={read.size} />);
    const detail = read.size.join(" × ");
    return <PictureButton name={alt} detail={detail} onClick={() => setWanted(src)} />;
  }
  return frame(
    <img
      // A known one is there at once, and moves nothing.
      ref={(image) => void (image?.complete && readSize(image))}
      src={src}
      alt={alt}
      decoding="async"
      referrerPolicy="no-referrer"
      onLoad={(event) => readSize(event.currentTarget)}
      onError={(event) => {
        readSize(event.currentTarget);
        onError?.();
      }}
      className={cx(!isSolid(src) && ON_PAPER, className, !isRead && "hidden")}
    />,
  );
}

/** Ink is mostly dark, and what is drawn without a ground is meant for paper. */
const ON_PAPER = "scheme-light bg-paper text-canvas";

/**
 * A photo or a screenshot hides all that is behind it. Paper there would only flash up while the
 * picture is unpacked. By "CAIA" in its head a PNG says that it has colours and no transparency.
 */
const isSolid = (src: string): boolean => /^data:image\/(?:jpeg;|png;base64,.{32}CAIA)/.test(src);

type Size = readonly [width: number, height: number];

/** By the marks of the three formats that can. Of a picture that lies elsewhere nothing is known. */
function mayMove(src: string): boolean {
  const data = src.slice(src.indexOf(",") + 1);
  // A JPEG can't, and reading one through holds up the page.
  if (!src.startsWith("data:") || data.startsWith("/9j/")) return false;
  try {
    return /^GIF|acTL|ANIM/.test(atob(data));
  } catch {
    return true;
  }
}

const asItIs = (picture: ReactNode) => picture;

interface PictureButtonProps {
  /** Its address, where it lies elsewhere. */
  title?: string | undefined;
  host?: string;
  name: string | undefined;
  detail?: string;
  onClick: () => void;
}

/**
 * In place of a picture that nobody has asked for yet. Its name may be any words, so what it is stands
 * before them.
 */
export const PictureButton = ({ title, host, name, detail, onClick }: PictureButtonProps) => (
  <button
    type="button"
    title={title}
    onClick={only(onClick)}
    // As words among others: what is laid out as a box breaks a table's row once it is copied.
    className="relative inline-block max-w-full rounded-control bg-panel py-1 ps-8.5 pe-2.5 text-start align-middle text-ui ring-1 ring-line-strong ring-inset hover:bg-overlay"
  >
    <Image className="absolute start-2.5 top-1.5 size-4 text-ink-muted" aria-hidden="true" />
    <span className="text-ink-muted">Show picture{host && ` from ${host}`}</span> {name}
    {detail && <span className="text-ink-muted"> {detail}</span>}
  </button>
);

/** A picture may stand in a link, which its buttons must not open. */
export const only = (act: () => unknown) => (event: MouseEvent) => {
  event.preventDefault();
  event.stopPropagation();
  act();
};
