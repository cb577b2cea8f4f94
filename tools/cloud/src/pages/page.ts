import { readFileSync } from "node:fs";
import { createRequire } from "node:module";
import { type Answer, type Routes, text } from "../server.ts";

/** The pages that people work with by hand, and what those load. */
export const pageRoutes: Routes = {
  "GET /": () => page("The hosted services on this computer", read("operator.html")),
  "GET /phone": () => page("A phone", read("phone.html")),
  "GET /pages/style.css": () => text("text/css", read("style.css")),
  "GET /pages/live.js": () => text("text/javascript", read("live.js")),
  "GET /pages/jsqr.js": () =>
    text("text/javascript", readFileSync(createRequire(import.meta.url).resolve("jsqr"), "utf8")),
};

export function page(title: string, content: string): Answer {
  return text(
    "text/html",
    `<!doctype html>
<html lang="en">
  <head>
    <meta charset="utf-8" />
    <meta name="viewport" content="width=device-width" />
    <title>${escapeHtml(title)}</title>
    <link rel="stylesheet" href="/pages/style.css" />
  </head>
  <body>
    <main>
      <p class="sender">orvanta cloud, a stand-in</p>
      <h1>${escapeHtml(title)}</h1>
      ${content}
    </main>
  </body>
</html>`,
  );
}

export function escapeHtml(plain: string): string {
  return plain.replace(/[&<>"']/g, (character) => `&#${character.charCodeAt(0)};`);
}

const read = (name: string): string => readFileSync(new URL(name, import.meta.url), "utf8");
