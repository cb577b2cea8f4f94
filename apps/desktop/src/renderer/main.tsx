import { api } from "./lib/bridge.ts";
import { installErrorReports } from "./lib/error-reports.ts";
import { ignoreStrayPresses } from "./lib/stray-presses.ts";
import "./ui/tokens.css";

const { accountKey, reportError } = api();
installErrorReports(window, reportError);
ignoreStrayPresses(window);

// A file that is dropped beside the message box must not replace the page.
for (const type of ["dragover", "drop"]) {
  document.addEventListener(type, (event) => event.preventDefault());
}

// The account SDK is as large as the rest, so the two are read side by side.
void Promise.all([
  import("./frame/show-page.tsx"),
  accountKey ? import("./frame/app-providers.tsx") : undefined,
]).then(([{ showPage }, account]) => showPage(account?.AppProviders));
