/** Names the screen on show, and takes the focus where nothing else is left for it. */
export const screenTitle = (): HTMLElement | null =>
  document.querySelector<HTMLElement>("main :is(h1, h2)[tabindex]");
