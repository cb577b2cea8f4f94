/** The account's state in the page, and the way to its bearer. */
export { useAuth as useAccountAuth } from "@clerk/electron/react";
