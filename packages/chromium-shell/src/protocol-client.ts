import { mkdirSync, writeFileSync } from "node:fs";
import { homedir } from "node:os";
import { join } from "node:path";
import { application, executable } from "./application.ts";
import { runDesktopProgram } from "./desktop-programs.ts";
import { settings } from "./settings.ts";

/** Has the desktop start this application with the links of a scheme. */
export function registerProtocolClient(scheme: string) {
  if (!settings.usesDesktop) return true;
  const folder = join(process.env.XDG_DATA_HOME || join(homedir(), ".local/share"), "applications");
  const file = `${application.name.replaceAll(/\W+/g, "-")}-${scheme}.desktop`;
  const entry = [
    "[Desktop Entry]",
    "Type=Application",
    `Name=${application.name}`,
    `Exec=${[executable, application.folder].map(quote).join(" ")} %u`,
    `MimeType=x-scheme-handler/${scheme};`,
    "NoDisplay=true",
  ];
  mkdirSync(folder, { recursive: true });
  writeFileSync(join(folder, file), `${entry.join("\n")}\n`);
  runDesktopProgram("xdg-mime", "default", file, `x-scheme-handler/${scheme}`);
  return true;
}

const quote = (text: string) =>
  `"${text
    .replaceAll(/["`$\\]/g, "\\$&")
    .replaceAll("%", "%%")
    .replaceAll("\\", "\\\\")}"`;
