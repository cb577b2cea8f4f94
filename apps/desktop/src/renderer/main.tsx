import { RouterProvider } from "@tanstack/react-router";
import { StrictMode } from "react";
import { createRoot } from "react-dom/client";
import { allowLoopbackAccountService } from "./account/loopback-account-service.ts";
import { doWithoutSdkScreens } from "./account/sdk-screens.ts";
import { AppProviders } from "./frame/app-providers.tsx";
import { createAppRouter } from "./frame/routes/router.tsx";
import { api } from "./lib/bridge.ts";
import { installErrorReports } from "./lib/error-reports.ts";
import { ignoreStrayPresses } from "./lib/stray-presses.ts";
import { TooltipProvider } from "./ui/tooltip.tsx";
import "./ui/tokens.css";

const { accountKey, reportError } = api();
const router = createAppRouter();
installErrorReports(window, reportError);
ignoreStrayPresses(window);
doWithoutSdkScreens();
allowLoopbackAccountService(accountKey);

// A file that is dropped beside the message box must not replace the page.
for (const type of ["dragover", "drop"]) {
  document.addEventListener(type, (event) => event.preventDefault());
}

const root = document.getElementById("root");
if (!root) throw new Error("Root element not found");

createRoot(root).render(
  <StrictMode>
    <AppProviders router={router}>
      <TooltipProvider>
        <RouterProvider router={router} />
      </TooltipProvider>
    </AppProviders>
  </StrictMode>,
);
