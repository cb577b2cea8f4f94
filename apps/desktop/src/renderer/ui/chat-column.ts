/** The centred column that the transcript shares with everything above and below it. */
export const CHAT_COLUMN_CLASS = "mx-auto w-full max-w-[40rem]";

/** Around the column: a scroll bar moves nothing, and leaves as much room where there is none. */
export const CHAT_AREA_CLASS = "px-4 [scrollbar-gutter:stable_both-edges]";
