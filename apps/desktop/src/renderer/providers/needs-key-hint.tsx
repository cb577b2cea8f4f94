import { cx } from "../ui/cx.ts";

export function NeedsKeyHint({ className }: { className?: string }) {
  return (
    <p className={cx("text-ink-faint text-small", className)}>
      Models with no key are greyed out.{" "}
      <a
        href="#/settings/ai-providers"
        className="whitespace-nowrap rounded-small text-accent hover:underline"
      >
        Add a key in AI Providers
      </a>
    </p>
  );
}
