/**
 * Turns SVG text into a base64 data address, or into null when a check fails. The text is parsed
 * as XML, then each element and its attributes are tested. Nothing is removed or repaired: one
 * refused node refuses the whole drawing. What gets encoded is the tested tree, serialized again,
 * and not the text that came in.
 */
const SVG_NS = "http://www.w3.org/2000/svg";
const XLINK_NS = "http://www.w3.org/1999/xlink";
const MIXED_CONTENT_NS = ["http://www.w3.org/1999/xhtml", "http://www.w3.org/1998/Math/MathML"];
const REJECTED_ELEMENTS = [
  "script",
  "foreignobject",
  "iframe",
  "object",
  "embed",
  "handler",
  "listener",
];
const ANIMATION_ELEMENTS = ["animate", "set", "animatemotion", "animatetransform"];
/** A place in the drawing itself, or a picture that it brings along. */
const SAFE_URL = /^(?:#\S*|data:image\/(?:png|jpeg|jpg|gif|webp);base64,[a-z0-9+/=\s]*)$/i;

/** The drawing as an image's address, or null when it holds anything that could act or load. */
export function svgPreview(content: string): string | null {
  const drawing = new DOMParser().parseFromString(content, "image/svg+xml");
  const root = drawing.documentElement;
  // The query leaves out the root itself, whose attributes need the same test.
  const elements = [root, ...root.querySelectorAll("*")];
  const isSafe =
    drawing.doctype === null &&
    root.localName === "svg" &&
    root.namespaceURI === SVG_NS &&
    elements.every(isSafeElement);
  return isSafe
    ? `data:image/svg+xml;base64,${toBase64(new XMLSerializer().serializeToString(root))}`
    : null;
}

function isSafeElement(element: Element): boolean {
  const { namespaceURI } = element;
  const name = element.localName.toLowerCase();
  if (!namespaceURI || MIXED_CONTENT_NS.includes(namespaceURI)) return false;
  // Malformed XML doesn't throw: the parser reports it as a parsererror element in the document.
  if (name === "parsererror" || REJECTED_ELEMENTS.includes(name)) return false;
  const animated = element.getAttribute("attributeName")?.toLowerCase() ?? "";
  // An animation can set an attribute that its target doesn't carry yet, so the name it aims at is
  // judged: "onclick", "href" and "xlink:href" are refused, "x" is not.
  if (ANIMATION_ELEMENTS.includes(name) && /^(?:on|href$)|:href$/.test(animated)) return false;
  return [...element.attributes].every(isSafeAttribute);
}

function isSafeAttribute({ localName, namespaceURI, value }: Attr): boolean {
  const name = localName.toLowerCase();
  if (name.startsWith("on") || /^(?:java|vb)script:/.test(normalizeUrl(value))) return false;
  // The local name is "href" under any prefix, so the namespace decides whether it is a reference.
  const isReference = name === "href" && [null, "", XLINK_NS].includes(namespaceURI);
  return !isReference || SAFE_URL.test(value.trim());
}

/** A scheme is recognised with blanks and control characters in it. */
const normalizeUrl = (value: string): string =>
  [...value]
    .filter((character) => character > " " && character !== "\x7f")
    .join("")
    .toLowerCase();

/**
 * btoa throws on characters above 255, such as "✓", so the text becomes UTF-8 bytes first, with
 * one character for each.
 */
const toBase64 = (text: string): string =>
  btoa(Array.from(new TextEncoder().encode(text), (byte) => String.fromCharCode(byte)).join(""));
