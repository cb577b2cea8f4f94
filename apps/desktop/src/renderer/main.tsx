import { accountServiceAddress } from "./account/service-address.ts";
import { askSetupStatusEarly } from "./frame/launch/early-status.ts";
import { mindDrops } from "./hands/drops.ts";
import { ignoreStrayPresses } from "./hands/stray-presses.ts";
import { mindWhatGoes } from "./hands/what-goes.ts";
import { api } from "./lib/api.ts";
import { installErrorReports } from "./lib/error-reports.ts";
import { copyWithoutColours } from "./lib/plain-copies.ts";
import "./ui/tokens.css";

const { accountKey, draftsRead } = api;
installErrorReports(window);
ignoreStrayPresses(window);
mindWhatGoes(document);
mindDrops(document);
copyWithoutColours(document);
askSetupStatusEarly();
// The start waits for the service's answers, and a secure connection takes several ways there and back.
if (accountKey) {
  const link = { rel: "preconnect", crossOrigin: "", href: accountServiceAddress(accountKey) };
  document.head.append(Object.assign(document.createElement("link"), link));
}
const drafts = draftsRead();
// `showPage` hears of the failure.
drafts.catch(() => {});
// Otherwise the first screen is laid out twice, the first time in fonts of the system.
document.fonts.load('1em "Inter Latin", "Inter Key Signs"').catch(() => {});

// Whatever key is held, there is no other tab or window for a screen. With Alt the browser would save the
// page as a file.
document.addEventListener("click", (event) => {
  const link = event.target instanceof Element ? event.target.closest("a") : null;
  if (event.defaultPrevented || !link?.hash || link.host !== location.host) return;
  event.preventDefault();
  location.hash = link.hash;
});

// The account SDK is as large as the rest, so the two are read side by side.
void Promise.all([
  import("./frame/show-page.tsx"),
  accountKey ? import("./frame/app-providers.tsx") : undefined,
]).then(([{ showPage }, account]) => showPage(account?.AppProviders, drafts));
