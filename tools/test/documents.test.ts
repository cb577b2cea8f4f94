import { existsSync, globSync, readFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { expect, test } from "vitest";
import { root } from "../lib/commands.ts";

test("the documents name files that exist", () => {
  const documents = globSync("{,*/,*/*/}*.md", {
    cwd: root,
    exclude: (path) => path.includes("node_modules"),
  });
  const links = documents.flatMap((document) =>
    Array.from(
      readFileSync(join(root, document), "utf8").matchAll(/\]\((?!https?:)([^)#]+)/g),
      ([, target = ""]) => join(dirname(document), target),
    ),
  );
  expect(links).toContain("ARCHITECTURE.md");
  expect(links.filter((link) => !existsSync(join(root, link)))).toEqual([]);
});
