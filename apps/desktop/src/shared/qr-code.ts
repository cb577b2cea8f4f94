import { renderSVG } from "uqr";

/** A picture of the code as a data address; null when the text is too long for one. */
export function drawQrCode(text: string): string | null {
  try {
    // Cameras look for a code by the empty border that its standard asks for.
    const svg = renderSVG(text, { ecc: "M", border: 4 });
    return `data:image/svg+xml;utf8,${encodeURIComponent(svg)}`;
  } catch {
    return null;
  }
}
