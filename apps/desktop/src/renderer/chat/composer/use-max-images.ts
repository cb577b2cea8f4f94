import { IMAGES_10_CAPABILITY } from "../../lib/hq-capabilities.ts";
import { useHqCapability } from "../../lib/use-hq-capability.ts";

/** How many images the connected HQ takes with one message. */
export const useMaxImages = (): number => (useHqCapability(IMAGES_10_CAPABILITY) ? 10 : 4);
