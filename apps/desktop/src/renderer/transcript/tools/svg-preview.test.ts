// @vitest-environment happy-dom
import { expect, test } from "vitest";
import { svgPreview } from "./svg-preview.ts";

/**
 * Declares both namespaces, so that a case is judged by its content and not refused for its root
 * or an unknown prefix.
 */
const svg = (content: string) =>
  `<svg xmlns="http://www.w3.org/2000/svg" xmlns:xlink="http://www.w3.org/1999/xlink">${content}</svg>`;

// The parser decodes the entity in the link's address, so the check meets a tab, a blank and mixed
// case.
test.each([
  ['<rect width="4" height="2" fill="url(#a)"/>', true],
  ['<use href="#shape"/>', true],
  ['<image xlink:href="data:image/png;base64,AAAA"/>', true],
  ["<script>alert(1)</script>", false],
  ['<rect onclick="alert(1)"/>', false],
  ['<a href="&#9;jAva script:alert(1)"/>', false],
  ['<image href="https://example.com/a.png"/>', false],
  ['<use xlink:href="other.svg#shape"/>', false],
  ['<set attributeName="xlink:href" to="x"/>', false],
  ['<foreignObject><p xmlns="http://www.w3.org/1999/xhtml">x</p></foreignObject>', false],
])("the drawing %s is shown as one: %s", (content, isShown) => {
  expect(svgPreview(svg(content)) !== null).toBe(isShown);
});

// In order: no namespace, no XML, an element left open, and a doctype.
test.each(["<svg><rect/></svg>", "no drawing", svg("<rect>"), `<!DOCTYPE svg>${svg("")}`])(
  "%s is no drawing",
  (content) => expect(svgPreview(content)).toBeNull(),
);
