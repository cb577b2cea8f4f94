import { StrictMode } from "react";
import { createRoot } from "react-dom/client";
import { CompanionErrorBoundary } from "./error-boundary.tsx";
import { Widget } from "./widget.tsx";
import "./companion.css";

const root = document.getElementById("root");
if (!root) throw new Error("Root element not found");

createRoot(root).render(
  <StrictMode>
    <CompanionErrorBoundary>
      <Widget />
    </CompanionErrorBoundary>
  </StrictMode>,
);
