import { IMAGES_10_CAPABILITY } from "../../hq-state/hq-capabilities.ts";
import { useHqCapability } from "../../hq-state/use-hq-capability.ts";

/** How many images the connected HQ takes with one message. */
export const useMaxImages = (): number => (useHqCapability(IMAGES_10_CAPABILITY) ? 10 : 4);
