import { Sparkles } from "lucide-react";
import type { ReactNode } from "react";
import type { MobileImage } from "../../../shared/chat-frames.ts";
import type { DeliveryPresentation } from "../../chat-state/delivery.ts";
import { cx } from "../../ui/cx.ts";
import { LABEL_CLASS } from "../../ui/section-heading.tsx";
import { CopyButton } from "../copy-button.tsx";
import { LongText } from "../long-text.tsx";
import { imageAddress } from "../pictures/image-address.ts";
import { Picture } from "../pictures/picture.tsx";

const NOT_DELIVERED = "This input was not delivered. Try again from the composer.";
const MANY_IMAGES = 4;

interface UserBubbleProps {
  text: string;
  images?: readonly MobileImage[] | undefined;
  badge: DeliveryPresentation | null;
  failure?: string | undefined;
  /** Why the message still waits. */
  children?: ReactNode;
}

/** What the user wrote, whichever way it reached the agent. */
export function UserBubble({ text, images = [], badge, failure, children }: UserBubbleProps) {
  return (
    <div className="group flex items-center justify-end gap-1">
      {text && <CopyButton text={text} />}
      <article
        aria-label={badge?.ariaLabel ?? "Your message"}
        data-selectable
        className="min-w-0 max-w-[85%] space-y-1.5 rounded-card bg-overlay px-3.5 py-2"
      >
        {badge && (
          <p className={cx(LABEL_CLASS, "flex items-center gap-1")}>
            {badge.auto && <Sparkles className="size-3" aria-hidden="true" />}
            {badge.label}
          </p>
        )}
        {text && (
          <p dir="auto" className="wrap-anywhere text-body">
            <LongText>{text}</LongText>
          </p>
        )}
        {children}
        {images.length > 0 && (
          <div className="flex flex-wrap items-start gap-2">
            {images.map((image, index) => (
              <Picture
                // biome-ignore lint/suspicious/noArrayIndexKey: the same image may be attached twice
                key={index}
                src={imageAddress(image)}
                alt={`Attached ${index + 1}`}
                className={cx(
                  "min-h-12 min-w-12 rounded-control object-cover",
                  images.length > 1 ? "max-w-[calc(50%-0.25rem)]" : "max-w-full",
                  images.length > MANY_IMAGES ? "max-h-32" : "max-h-48",
                )}
              />
            ))}
          </div>
        )}
        {/* No alert: it stays, and would be called out each time the chat is opened. */}
        {badge?.alert && <p className="text-bad text-small">{failure ?? NOT_DELIVERED}</p>}
      </article>
    </div>
  );
}
