import type { App } from "electron";

/**
 * By itself Electron uses the keychain only on desktops that it knows by name. On every other one,
 * such as Sway, the user would be signed out again at the next start.
 */
export function chooseLinuxKeychain(
  { commandLine }: Pick<App, "commandLine">,
  env: NodeJS.ProcessEnv,
): void {
  if (process.platform !== "linux" || commandLine.hasSwitch("password-store")) return;
  // It finds KDE's own by the version of the desktop.
  const isKde = /KDE/i.test(env.XDG_CURRENT_DESKTOP ?? "") || env.KDE_FULL_SESSION !== undefined;
  if (!isKde) commandLine.appendSwitch("password-store", "gnome-libsecret");
}
