const RIGHT_TO_LEFT = /[\p{Script=Hebrew}\p{Script=Arabic}\p{Script=Syriac}\p{Script=Thaana}]/u;
/** Ends the part: the number of "5 min ago" would otherwise go to the other side of a name. */
const LEFT_TO_RIGHT_MARK = "\u200E";

/** Joins the parts of a line, as far as there are any. */
export const dotted = (...parts: (string | false | null | undefined)[]): string =>
  parts
    .flatMap((part) => part || [])
    .map((part) => (RIGHT_TO_LEFT.test(part) ? part + LEFT_TO_RIGHT_MARK : part))
    .join(" · ");
