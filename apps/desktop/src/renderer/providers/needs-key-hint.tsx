import { cx } from "../ui/cx.ts";
import { linkClass } from "../ui/link-button.tsx";

export function NeedsKeyHint({ className }: { className?: string }) {
  return (
    <p className={cx("text-ink-faint text-small", className)}>
      Models with no key are greyed out.{" "}
      <a href="#/settings/ai-providers" className={linkClass}>
        Add a key in AI Providers
      </a>
    </p>
  );
}
