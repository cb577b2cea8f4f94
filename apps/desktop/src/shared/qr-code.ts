import { renderSVG } from "uqr";

/** A picture of the code as a data address; null when the text is too long for one. */
export function drawQrCode(text: string, border = 1): string | null {
  try {
    const svg = renderSVG(text, { ecc: "M", border });
    return `data:image/svg+xml;utf8,${encodeURIComponent(svg)}`;
  } catch {
    return null;
  }
}
