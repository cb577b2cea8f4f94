import type { ChannelRecord } from "../../../shared/integrations.ts";

/** The apps' marks keep their own colours. */
export function PlatformIcon({ type }: { type: ChannelRecord["adapter"] }) {
  const size = { width: 24, height: 24, viewBox: "0 0 24 24", className: "shrink-0" };
  return type === "whatsapp" ? (
    <svg role="img" aria-label="WhatsApp" {...size}>
      <path
        fill="#25D366"
        d="M12.3.5a11.2 11.2 0 1 1-5.5 21L.5 23.5l2.1-6.2A11.2 11.2 0 0 1 12.3.5Z"
      />
      <path
        fill="#fff"
        d="M8.2 6h1l1.5 3.3-1.1 1.4a8 8 0 0 0 3.8 3.5l1.3-1.4 3.3 1.6v1c-.4 1.4-1.8 2.2-3.3 1.9-4-.9-7-3.9-8-7.7C6.4 8.2 7 6.7 8.2 6Z"
      />
    </svg>
  ) : (
    <svg role="img" aria-label="Telegram" {...size}>
      <circle cx="12" cy="12" r="11.5" fill="#229ED9" />
      <path fill="#fff" d="M4.8 11.8 18 6.7l-2.3 11-4-2.9-2 1.9.2-3 5.5-5-6.8 4.3Z" />
    </svg>
  );
}
