import type { Session } from "electron";

/** What the pages use. The second is the older name of the first. */
const GRANTED = new Set(["loopback-network", "local-network-access", "clipboard-sanitized-write"]);

/** Takes from the pages what Electron gives them unasked: camera, microphone, place and more. */
export function limitPages(session: Session): void {
  session.setPermissionCheckHandler((_page, permission) => GRANTED.has(permission));
  session.setPermissionRequestHandler((_page, permission, answer) =>
    answer(GRANTED.has(permission)),
  );
  // Otherwise Electron would load dictionaries from a public server, though no window uses them.
  session.setSpellCheckerLanguages([]);
}
