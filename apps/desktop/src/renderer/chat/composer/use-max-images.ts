import { useHqCapability } from "../../hq-state/use-hq-capability.ts";

/** How many images the connected HQ takes with one message. */
export const useMaxImages = (): number => (useHqCapability("images-10-v1") ? 10 : 4);
