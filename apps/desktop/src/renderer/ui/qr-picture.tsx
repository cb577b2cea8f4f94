import QRCode from "qrcode";
import { useEffect, useState } from "react";

/** Where there is little room a code gets smaller, but not so small that a camera fails at it. */
const SMALLEST_SIZE = 208;

interface QrPictureProps {
  text: string;
  /** What the code is for. */
  alt: string;
  size?: number;
  /** Said in its place when the text makes no code. */
  failureText: string;
}

export function QrPicture({ text, alt, size = 200, failureText }: QrPictureProps) {
  const [made, setMade] = useState<{ text: string; picture: string | null } | null>(null);
  useEffect(() => {
    let isShown = true;
    QRCode.toString(text, { type: "svg", margin: 1, width: size })
      .then((svg) => `data:image/svg+xml;utf8,${encodeURIComponent(svg)}`)
      .catch(() => null)
      .then((picture) => isShown && setMade({ text, picture }));
    return () => {
      isShown = false;
    };
  }, [text, size]);

  // The code of an earlier text must never be scanned for this one.
  const picture = made?.text === text ? made.picture : undefined;
  if (picture === null) {
    return (
      <p role="alert" style={{ width: size }} className="text-bad">
        {failureText}
      </p>
    );
  }
  return (
    <div
      style={{ width: size, minWidth: Math.min(size, SMALLEST_SIZE) }}
      className="aspect-square max-w-full shrink-0 self-start overflow-hidden rounded-control bg-paper"
    >
      {picture && <img src={picture} alt={alt} className="size-full" />}
    </div>
  );
}
