/** What a routine answers that reports only news and has none. */
export const isQuietReply = (text: string): boolean => /^no update\.?$/i.test(text.trim());
