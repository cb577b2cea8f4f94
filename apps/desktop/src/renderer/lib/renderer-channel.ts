import { resolveRendererChannel } from "../../shared/renderer-channel.ts";

/** The pages' own origin, as this build knows it. */
export const RENDERER_CHANNEL = resolveRendererChannel(
  import.meta.env.ORVANTA_DESKTOP_CHANNEL,
  import.meta.env.ORVANTA_RENDERER_SCHEME,
);
