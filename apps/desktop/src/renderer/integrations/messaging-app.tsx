import { MessageSquare } from "lucide-react";
import type { ReactNode } from "react";
import type { MessagingAdapter } from "../../shared/integrations.ts";

interface MessagingApp {
  readonly name: string;
  /** What it is connected with. */
  readonly hint: string;
  /** Where its wizard is. */
  readonly route: `/settings/messaging-apps/new-${MessagingAdapter}`;
  /** In its own colours, in a square of 24. */
  readonly mark: ReactNode;
}

export const APP_CHOICES: Readonly<Record<MessagingAdapter, MessagingApp>> = {
  telegram: {
    name: "Telegram",
    hint: "Connect a Telegram bot.",
    route: "/settings/messaging-apps/new-telegram",
    mark: (
      <>
        <circle cx="12" cy="12" r="11.5" fill="#229ED9" />
        <path fill="#fff" d="M4.8 11.8 18 6.7l-2.3 11-4-2.9-2 1.9.2-3 5.5-5-6.8 4.3Z" />
      </>
    ),
  },
  whatsapp: {
    name: "WhatsApp",
    hint: "Link a WhatsApp account with a QR code.",
    route: "/settings/messaging-apps/new-whatsapp",
    mark: (
      <>
        <path
          fill="#25D366"
          d="M12.3.5a11.2 11.2 0 1 1-5.5 21L.5 23.5l2.1-6.2A11.2 11.2 0 0 1 12.3.5Z"
        />
        <path
          fill="#fff"
          d="M8.2 6h1l1.5 3.3-1.1 1.4a8 8 0 0 0 3.8 3.5l1.3-1.4 3.3 1.6v1c-.4 1.4-1.8 2.2-3.3 1.9-4-.9-7-3.9-8-7.7C6.4 8.2 7 6.7 8.2 6Z"
        />
      </>
    ),
  },
};

/** A newer HQ may have channels of apps that this version doesn't know. */
const isKnown = (adapter: string): adapter is MessagingAdapter =>
  Object.hasOwn(APP_CHOICES, adapter);

export const appName = (adapter: string): string =>
  isKnown(adapter) ? APP_CHOICES[adapter].name : adapter;

export function PlatformIcon({ type }: { type: string }) {
  if (!isKnown(type)) return <MessageSquare role="img" aria-label={type} className="shrink-0" />;
  const { name, mark } = APP_CHOICES[type];
  return (
    <svg
      role="img"
      aria-label={name}
      width={24}
      height={24}
      viewBox="0 0 24 24"
      className="shrink-0"
    >
      {mark}
    </svg>
  );
}
