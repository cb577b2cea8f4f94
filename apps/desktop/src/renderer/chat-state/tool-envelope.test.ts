/*
 * Checks that `readToolText` takes off the outer markup alone.
 */
import { expect, test } from "vitest";
import { readToolText } from "./tool-envelope.ts";

/**
 * Holds the envelope's own tags and a "FilePath:" line inside `<dep>`, so a reader that looked
 * further than the start would damage it.
 */
const POM =
  "<dep>\n  <type>jar</type>\n  <path>lib</path>\n<content>x</content>\nFilePath: y\n</dep>";

test.each([
  [
    `<path>pom.xml</path>\n<type>file</type>\n<content>\n${POM}\n</content>`,
    { path: "pom.xml", type: "file", content: POM },
  ],
  [POM, { content: POM }],
  [
    "<path>src</path>\n<type>directory</type>\n<entries>\na/\nb\n</entries>\n(2 entries)",
    { path: "src", type: "directory", content: "a/\nb" },
  ],
  ["<entries>\na\n(1 entry)\n</entries>", { content: "a" }],
  ["FilePath: /a.txt\n(2 entries)\none\ntwo", { content: "one\ntwo" }],
])("only the envelope is taken off %j", (text, read) => {
  expect(readToolText(text)).toEqual(read);
});
