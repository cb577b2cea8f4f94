/** In the place of a service that sends none: that of a network's sign-in, or of a filter on the way. */
export const isPageAnswer = ({ headers }: Response): boolean =>
  headers.get("content-type")?.startsWith("text/html") === true;

/** An HQ sends no web pages. They come from a relay, or from a network's sign-in. */
export const isWebPage = (text: string): boolean => text.trimStart().startsWith("<");
