/** In the place of a service that sends none: that of a network's sign-in, or of a filter on the way. */
export const isPageAnswer = ({ headers }: Response): boolean =>
  headers.get("content-type")?.startsWith("text/html") === true;
