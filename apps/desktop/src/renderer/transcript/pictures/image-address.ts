import type { MobileImage } from "../../../shared/chat-frames.ts";

export const imageAddress = ({ mediaType, data }: MobileImage): string =>
  `data:${mediaType};base64,${data}`;
