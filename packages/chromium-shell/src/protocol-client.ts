import { mkdir, writeFile } from "node:fs/promises";
import { homedir } from "node:os";
import { join } from "node:path";
import { application, executable } from "./application.ts";
import { hasDesktop, runDesktopProgram } from "./desktop-programs.ts";

/** Has the desktop start this application with the links of a scheme. */
export async function registerProtocolClient(scheme: string) {
  if (!(await hasDesktop())) return;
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
  await mkdir(folder, { recursive: true });
  await writeFile(join(folder, file), `${entry.join("\n")}\n`);
  await runDesktopProgram("xdg-mime", "default", file, `x-scheme-handler/${scheme}`);
}

/** A quoted argument of such a file: its own escapes, and a backslash doubled once more. */
const quote = (text: string) =>
  `"${text
    .replaceAll(/["`$\\]/g, "\\$&")
    .replaceAll("\\", "\\\\")
    .replaceAll("%", "%%")}"`;
