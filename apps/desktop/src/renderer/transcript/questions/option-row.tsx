import { Check } from "lucide-react";
import { visibleText } from "../../../shared/visible-text.ts";
import { cx } from "../../ui/cx.ts";

interface OptionRowProps {
  kind: "radio" | "checkbox";
  label: string;
  description?: string;
  recommended?: boolean;
  checked: boolean;
  disabled: boolean;
  onPick: () => void;
}

export function OptionRow({
  kind,
  label,
  description,
  recommended,
  checked,
  disabled,
  onPick,
}: OptionRowProps) {
  return (
    // biome-ignore lint/a11y/useAriaPropsSupportedByRole: both kinds can be checked
    <button
      type="button"
      role={kind}
      aria-checked={checked}
      disabled={disabled}
      onClick={onPick}
      className="flex w-full items-start gap-2.5 rounded-control px-2 py-1.5 text-start transition-colors enabled:hover:bg-hover disabled:opacity-60 aria-checked:bg-accent-soft"
    >
      <OptionMark kind={kind} checked={checked} />
      <span className="min-w-0">
        <span className="flex flex-wrap items-center gap-x-2">
          <bdi>{visibleText(label)}</bdi>
          {recommended && (
            <span className="rounded-full bg-good-soft px-1.5 text-good text-micro">
              Recommended
            </span>
          )}
        </span>
        {description && (
          <bdi className="block text-ink-muted text-small">{visibleText(description)}</bdi>
        )}
      </span>
    </button>
  );
}

function OptionMark({ kind, checked }: Pick<OptionRowProps, "kind" | "checked">) {
  return (
    <span
      aria-hidden="true"
      className={cx(
        "mt-0.5 flex size-4 shrink-0 items-center justify-center ring-1 ring-inset",
        kind === "radio" ? "rounded-full" : "rounded-small",
        checked ? "bg-brand text-on-brand ring-brand" : "ring-ink-faint",
      )}
    >
      {checked &&
        (kind === "radio" ? (
          <span className="size-1.5 rounded-full bg-on-brand" />
        ) : (
          <Check className="size-3" strokeWidth={3} />
        ))}
    </span>
  );
}
