import { RouterProvider } from "@tanstack/react-router";
import { StrictMode } from "react";
import { createRoot } from "react-dom/client";
import { TooltipProvider } from "../ui/tooltip.tsx";
import type { AppProviders } from "./app-providers.tsx";
import { createAppRouter } from "./routes/router.tsx";

/** Without an account service there are no providers. */
export function showPage(Providers: typeof AppProviders | undefined): void {
  const root = document.getElementById("root");
  if (!root) throw new Error("Root element not found");
  const router = createAppRouter();
  const page = (
    <TooltipProvider>
      <RouterProvider router={router} />
    </TooltipProvider>
  );
  createRoot(root).render(
    <StrictMode>{Providers ? <Providers router={router}>{page}</Providers> : page}</StrictMode>,
  );
}
