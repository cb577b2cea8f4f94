const RIGHT_TO_LEFT = /[\p{Script=Hebrew}\p{Script=Arabic}\p{Script=Syriac}\p{Script=Thaana}]/u;
/** Around the part: the "5 min ago" behind a name would otherwise go to its other side. */
const LEFT_TO_RIGHT_MARK = "\u200E";

/** Joins the parts of a line, as far as there are any. */
export const dotted = (...parts: (string | false | null | undefined)[]): string =>
  parts
    .flatMap((part) => part || [])
    .map((part) =>
      RIGHT_TO_LEFT.test(part) ? LEFT_TO_RIGHT_MARK + part + LEFT_TO_RIGHT_MARK : part,
    )
    .join(" · ");
