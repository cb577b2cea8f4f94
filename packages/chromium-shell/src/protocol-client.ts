import { application } from "./application.ts";
import { runDesktopProgram } from "./desktop-programs.ts";

/** Leads the links of a scheme to this application, whose desktop entry has to be there. */
export const registerProtocolClient = (scheme: string) =>
  runDesktopProgram("xdg-mime", "default", application.desktopName, `x-scheme-handler/${scheme}`);
