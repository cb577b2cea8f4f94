/** What Chromium does by itself, and Electron only for an item of the menu that has the role. */
const ROLE_KEYS = {
  reload: "^C-r$",
  forceReload: "^CS-r$",
  toggleDevTools: "^CS-i$",
  resetZoom: "^C-0$",
  zoomIn: "^CS?-[+=]$",
  zoomOut: "^CS?-[-_]$",
  togglefullscreen: "^-f11$",
};

/** The keys that do nothing, since the menu has no such item. */
export const keysWithoutRole = (roles: ReadonlySet<unknown>) =>
  Object.entries(ROLE_KEYS).flatMap(([role, keys]) => (roles.has(role) ? [] : keys));

/**
 * Keeps the page from behaving like a browser's: no browser menu, no new windows and questions by
 * key, no leaving for a dropped file. Whatever the page itself makes of these events comes first.
 *
 * The function is sent into pages as source text and refers to nothing outside itself.
 */
export function dropBrowserHabits(keysWithoutRole: readonly string[]) {
  const unlessHandled =
    <Happening extends Event>(applies: (event: Happening) => boolean) =>
    (event: Happening) => {
      if (!event.defaultPrevented && applies(event)) event.preventDefault();
    };
  const idleKeys = new RegExp(
    // Find, history, downloads, new window, open, print, save, inspect, help, caret and the like.
    ["^CS?-[dfghjnopstu]$", "^CS-c$", "^-f(1|5|7|12)$", ...keysWithoutRole].join("|"),
  );

  addEventListener(
    "contextmenu",
    unlessHandled(() => true),
  );
  addEventListener(
    "keydown",
    unlessHandled<KeyboardEvent>(({ ctrlKey, shiftKey, key }) =>
      idleKeys.test(`${ctrlKey ? "C" : ""}${shiftKey ? "S" : ""}-${key.toLowerCase()}`),
    ),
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
