import { ChevronDown } from "lucide-react";
import { Popover } from "radix-ui";
import { useState } from "react";
import { modelLabel } from "../../providers/model-chain.ts";
import {
  groupModelsByProvider,
  type ModelOption,
  NO_KEY_NOTE,
} from "../../providers/model-options.ts";
import { NeedsKeyHint } from "../../providers/needs-key-hint.tsx";
import { useAvailableModels, useProviderLabel } from "../../providers/use-available-models.ts";
import { ReadFailure, Reading } from "../../ui/read-state.tsx";
import { LABEL_CLASS } from "../../ui/section-heading.tsx";
import { STRIP_TRIGGER_CLASS, StripList, StripOption } from "./strip-list.tsx";

interface ModelPickerProps {
  value: string;
  /** None: all of them. */
  allowedProviders: readonly string[] | null | undefined;
  /** The one that is being saved. */
  pending: string | null;
  onChange: (model: ModelOption) => void;
}

export function ChatModelPicker({ value, allowedProviders, pending, onChange }: ModelPickerProps) {
  const { models: all, status, load } = useAvailableModels();
  const models = all.filter(
    (model) => model.value === value || (allowedProviders?.includes(model.provider) ?? true),
  );
  const providerLabel = useProviderLabel();
  const [isOpen, setOpen] = useState(false);
  const current = models.find((model) => model.value === value);
  const name = modelLabel(all, value);
  const label = current?.available === false ? `${name} (${NO_KEY_NOTE})` : name;

  const toggle = (opens: boolean) => {
    setOpen(opens);
    // A key may have come or gone on another device.
    if (opens) load();
  };
  const choose = (model: ModelOption) => {
    setOpen(false);
    // Going back to the stored model while another is being saved is a change too.
    if (model.value !== (pending ?? value)) onChange(model);
  };

  const footer = {
    loading: <Reading>Loading models…</Reading>,
    failed: <ReadFailure onRetry={load}>The models did not load.</ReadFailure>,
    ready: models.some(({ available }) => !available) && <NeedsKeyHint />,
  }[status];

  return (
    <Popover.Root open={isOpen} onOpenChange={toggle}>
      <Popover.Trigger
        aria-haspopup="listbox"
        title={pending ? `Switching to ${modelLabel(all, pending)}…` : `Change model (${label})`}
        // After a failed read it opens all the same: the way to try again is inside.
        disabled={models.length === 0 && status !== "failed" && !isOpen}
        className={`${STRIP_TRIGGER_CLASS} min-w-12`}
      >
        <span className="truncate">{label}</span>
        <ChevronDown className="size-3 @max-[32rem]:hidden" />
      </Popover.Trigger>
      <StripList
        label="Model"
        className="w-80"
        footer={
          footer && (
            <div className="border-line border-t px-3 py-2 peer-empty:border-0 peer-empty:p-2">
              {footer}
            </div>
          )
        }
      >
        {groupModelsByProvider(models).map(([provider, group]) => (
          // biome-ignore lint/a11y/useSemanticElements: a list box has no field sets
          <div key={provider} role="group" aria-label={providerLabel(provider)}>
            <p aria-hidden="true" className={`${LABEL_CLASS} px-2 pt-2 pb-1`}>
              {providerLabel(provider)}
            </p>
            {group.map((model) => (
              <StripOption
                key={model.value}
                isSelected={model.value === value}
                isChecked={model.value === value || model.value === pending}
                unavailable={model.available ? undefined : NO_KEY_NOTE}
                onChoose={() => choose(model)}
              >
                {model.label}
              </StripOption>
            ))}
          </div>
        ))}
        {status === "ready" && models.length === 0 && (
          <p className="p-2 text-ink-muted">No models available</p>
        )}
      </StripList>
    </Popover.Root>
  );
}
