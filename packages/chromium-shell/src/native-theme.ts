import { execFileSync } from "node:child_process";
import { EventEmitter } from "node:events";

class NativeTheme extends EventEmitter {
  #dark: boolean | undefined;

  /** Read when first asked for; a later change of the desktop's theme isn't followed. */
  get shouldUseDarkColors() {
    this.#dark ??= prefersDark();
    return this.#dark;
  }
}

export const nativeTheme = new NativeTheme();

function prefersDark() {
  const args = ["get", "org.gnome.desktop.interface", "color-scheme"];
  try {
    const answer = execFileSync("gsettings", args, {
      timeout: 1000,
      stdio: ["ignore", "pipe", "ignore"],
    });
    return answer.includes("dark");
  } catch {
    return false;
  }
}
