/** A small page of its own, for the sign-in services that a person meets in the browser. */
export function page(title: string, content: string): string {
  return `<!doctype html>
<html lang="en">
  <head>
    <meta charset="utf-8" />
    <meta name="viewport" content="width=device-width" />
    <title>${escapeHtml(title)}</title>
    <style>
      body { margin: 15vh auto; max-width: 22rem; padding: 0 1rem; font: 16px/1.5 system-ui; color: #eee; background: #0a0a0a; }
      h1 { font-size: 1.25rem; }
      p { color: #aaa; }
      input, button { box-sizing: border-box; width: 100%; margin: 0.25rem 0; padding: 0.6rem; font: inherit; color: inherit; background: #1a1a1a; border: 1px solid #444; border-radius: 8px; }
      code { display: block; padding: 0.6rem; overflow-wrap: anywhere; color: #eee; background: #1a1a1a; border-radius: 8px; }
    </style>
  </head>
  <body>
    <h1>${escapeHtml(title)}</h1>
    ${content}
  </body>
</html>`;
}

export function escapeHtml(text: string): string {
  return text.replace(/[&<>"']/g, (character) => `&#${character.charCodeAt(0)};`);
}
