/** A large button that is one of a few ways to go on; the chosen one is `aria-pressed`. */
export const choiceClass =
  "rounded-control bg-hover text-left text-ink ring-1 ring-line ring-inset transition duration-100 hover:bg-pressed hover:ring-line-strong disabled:pointer-events-none disabled:not-aria-busy:opacity-45 aria-pressed:bg-accent-soft aria-pressed:ring-accent";
