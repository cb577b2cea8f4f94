/** What is said for a moment over the page. */
export const toastClass =
  "flex min-h-9 animate-rise items-center gap-2 rounded-control bg-overlay px-3 py-1.5 text-small shadow-popover";
