import { expect, test } from "vitest";
import { createPageAddresses } from "./page-addresses.ts";

const pageFolder = "/home/jürgen/my app/renderer";
const { main, isOwn } = createPageAddresses({
  packaged: false,
  pageFolder,
  devServerUrl: undefined,
});

test.each([
  [`${main}#/chat`, true],
  // The same file, written in another way.
  ["file:///home/j%C3%BCrgen/my%20app/%72enderer/companion.html", true],
  ["file:///home/j%C3%BCrgen/my%20app/renderer/../secrets.html", false],
  ["file:///home/j%C3%BCrgen/my%20app/renderer%2F..%2Fsecrets.html", false],
  ["file:///home/j%C3%BCrgen/my%20app/renderers/index.html", false],
  ["https://example.com/renderer/index.html", false],
])("of the application's own pages is %s: %s", (url, expected) => {
  expect(isOwn(url)).toBe(expected);
});
