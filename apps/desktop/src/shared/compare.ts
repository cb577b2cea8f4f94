/** By code units, as the HQ orders ids and times; never by the user's language. */
export const compareText = (a: string, b: string): number => (a < b ? -1 : a > b ? 1 : 0);
