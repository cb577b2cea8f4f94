import { isCheckoutHeld } from "./one-start.ts";

process.exit((await isCheckoutHeld()) ? 0 : 1);
