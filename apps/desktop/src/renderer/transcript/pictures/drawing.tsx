import { useMemo } from "react";

interface DrawingProps {
  /** Holds the drawing itself. */
  src: string;
  alt: string;
  /** Given for a picture; a drawing tells its own. */
  size?: readonly [width: number, height: number];
  /** As in CSS. What is higher is drawn smaller. */
  maxHeight?: string;
}

/**
 * A few lines of a drawing can keep the browser busy for ever. In a frame that may do nothing it has a
 * process of its own, and the page goes on.
 */
export function Drawing({ src, alt, size, maxHeight }: DrawingProps) {
  const [width, height] = useMemo(() => size ?? sizeOf(src), [size, src]);
  const address = src.replaceAll("&", "&amp;").replaceAll('"', "&quot;");
  return (
    <iframe
      sandbox=""
      role="img"
      title={alt || "Drawing"}
      tabIndex={-1}
      srcDoc={`<style>:root{color-scheme:light}img{position:fixed;inset:0;width:100%;height:100%}</style><img src="${address}">`}
      style={{
        width,
        aspectRatio: `${width} / ${height}`,
        // A frame that is only cut in height shows its paper at both sides.
        maxWidth: maxHeight && `min(100%, ${maxHeight} * ${width / height})`,
      }}
      className="pointer-events-none max-w-full rounded-control bg-paper"
    />
  );
}

/** What the drawing says of it, or else what the browser would take. */
function sizeOf(src: string): [width: number, height: number] {
  const root = new DOMParser().parseFromString(textOf(src), "image/svg+xml").documentElement;
  const box = root
    .getAttribute("viewBox")
    ?.split(/[\s,]+/)
    .map(Number);
  const [, , boxWidth = 0, boxHeight = 0] = box ?? [];
  const given = (name: string) => Number(root.getAttribute(name)?.replace("px", ""));
  const height = given("height");
  const width = given("width") || (height * boxWidth) / boxHeight || boxWidth || 300;
  return [width, height || (width * boxHeight) / boxWidth || 150];
}

function textOf(src: string): string {
  const [type = "", ...data] = src.split(",");
  try {
    const text = decodeURIComponent(data.join());
    return type.endsWith(";base64") ? atob(text) : text;
  } catch {
    return "";
  }
}
