const SVG_NAMESPACE = "http://www.w3.org/2000/svg";
const XLINK_NAMESPACE = "http://www.w3.org/1999/xlink";
const FOREIGN_NAMESPACES = ["http://www.w3.org/1999/xhtml", "http://www.w3.org/1998/Math/MathML"];
const REJECTED = ["script", "foreignobject", "iframe", "object", "embed", "handler", "listener"];
const ANIMATIONS = ["animate", "set", "animatemotion", "animatetransform"];
/** A place in the drawing itself, or a picture that it brings along. */
const SAFE_REFERENCE = /^(?:#\S*|data:image\/(?:png|jpeg|jpg|gif|webp);base64,[a-z0-9+/=\s]*)$/i;

/** The drawing as an image's address, or null when it holds anything that could act or load. */
export function svgPreview(content: string): string | null {
  const drawing = new DOMParser().parseFromString(content, "image/svg+xml");
  const root = drawing.documentElement;
  const elements = [root, ...root.querySelectorAll("*")];
  const isSafe =
    drawing.doctype === null &&
    root.localName === "svg" &&
    root.namespaceURI === SVG_NAMESPACE &&
    elements.every(isSafeElement);
  return isSafe
    ? `data:image/svg+xml;base64,${toBase64(new XMLSerializer().serializeToString(root))}`
    : null;
}

function isSafeElement(element: Element): boolean {
  const { namespaceURI } = element;
  const name = element.localName.toLowerCase();
  if (!namespaceURI || FOREIGN_NAMESPACES.includes(namespaceURI)) return false;
  if (name === "parsererror" || REJECTED.includes(name)) return false;
  const animated = element.getAttribute("attributeName")?.toLowerCase() ?? "";
  if (ANIMATIONS.includes(name) && /^(?:on|href$)|:href$/.test(animated)) return false;
  return [...element.attributes].every(isSafeAttribute);
}

function isSafeAttribute({ localName, namespaceURI, value }: Attr): boolean {
  const name = localName.toLowerCase();
  if (name.startsWith("on") || /^(?:java|vb)script:/.test(withoutBlanks(value))) return false;
  const isReference = name === "href" && [null, "", XLINK_NAMESPACE].includes(namespaceURI);
  return !isReference || SAFE_REFERENCE.test(value.trim());
}

/** A scheme is recognised with blanks and control characters in it. */
const withoutBlanks = (value: string): string =>
  [...value]
    .filter((character) => character > " " && character !== "\x7f")
    .join("")
    .toLowerCase();

const toBase64 = (text: string): string =>
  btoa(Array.from(new TextEncoder().encode(text), (byte) => String.fromCharCode(byte)).join(""));
