import { useMemo } from "react";
import { drawQrCode } from "../../shared/qr-code.ts";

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
  const picture = useMemo(() => drawQrCode(text), [text]);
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
      <img src={picture} alt={alt} className="size-full" />
    </div>
  );
}
