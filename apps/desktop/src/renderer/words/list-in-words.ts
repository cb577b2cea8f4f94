/** "Ada, Bob and Eve" */
export const listInWords = (items: readonly string[]): string =>
  new Intl.ListFormat("en-GB").format(items);
