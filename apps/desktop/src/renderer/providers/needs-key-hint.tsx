import { linkClass } from "../ui/link-button.tsx";

export function NeedsKeyHint() {
  return (
    <p className="text-ink-faint text-small">
      Models with no key are greyed out.{" "}
      <a href="#/settings/ai-providers" className={linkClass}>
        Add a key in AI Providers
      </a>
    </p>
  );
}
