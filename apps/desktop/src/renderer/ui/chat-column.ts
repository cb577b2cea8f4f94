/** The centred column that the transcript shares with everything above and below it. */
export const CHAT_COLUMN_CLASS = "mx-auto w-full max-w-[40rem]";
