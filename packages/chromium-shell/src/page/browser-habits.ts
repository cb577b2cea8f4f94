/**
 * Keeps the page from behaving like a browser's: no browser menu, no new windows and questions by
 * key, no leaving for a dropped file. Whatever the page itself makes of these events comes first.
 *
 * The function is sent into pages as source text and refers to nothing outside itself.
 */
export function dropBrowserHabits() {
  const unlessHandled =
    <Happening extends Event>(applies: (event: Happening) => boolean) =>
    (event: Happening) => {
      if (!event.defaultPrevented && applies(event)) event.preventDefault();
    };
  // Find, history, downloads, new window, open, print, save and the like.
  const browserKeys = /^[dfghjnopstu]$/i;

  addEventListener(
    "contextmenu",
    unlessHandled(() => true),
  );
  addEventListener(
    "keydown",
    unlessHandled<KeyboardEvent>((event) => event.ctrlKey && browserKeys.test(event.key)),
  );
  for (const name of ["dragover", "drop"] as const) {
    addEventListener(
      name,
      unlessHandled<DragEvent>(
        ({ dataTransfer }) => dataTransfer?.types.includes("Files") ?? false,
      ),
    );
  }
}
