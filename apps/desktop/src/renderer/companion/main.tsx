import { StrictMode } from "react";
import { flushSync } from "react-dom";
import { createRoot } from "react-dom/client";
import { CompanionErrorBoundary } from "./error-boundary.tsx";
import { Widget } from "./widget.tsx";
import "./companion.css";

const WINDOW_SIZE = 120;

/** The main window's zoom counts for every page of its origin, but this window doesn't grow with it. */
function undoZoom(): void {
  document.documentElement.style.setProperty("zoom", `${innerWidth / WINDOW_SIZE}`);
}
addEventListener("resize", undoZoom);
undoZoom();

const root = document.getElementById("root");
if (!root) throw new Error("Root element not found");

// The selection is sent once, when the page has loaded: the widget must be listening by then.
flushSync(() =>
  createRoot(root).render(
    <StrictMode>
      <CompanionErrorBoundary>
        <Widget />
      </CompanionErrorBoundary>
    </StrictMode>,
  ),
);
