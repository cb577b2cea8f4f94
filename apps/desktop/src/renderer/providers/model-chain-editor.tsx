import { RefreshCw, X } from "lucide-react";
import { useState } from "react";
import { Button } from "../ui/button.tsx";
import type { FieldProps } from "../ui/field.tsx";
import { IconButton } from "../ui/icon-button.tsx";
import { LABEL_CLASS } from "../ui/section-heading.tsx";
import { Select } from "../ui/select.tsx";
import { Spinner } from "../ui/spinner.tsx";
import { chainChoices, type ModelChain, withPrimary } from "./model-chain.ts";
import type { ModelOption } from "./model-options.ts";
import { NeedsKeyHint } from "./needs-key-hint.tsx";
import { useProviderLabel } from "./use-available-models.ts";

interface ModelChainEditorProps extends ModelChain {
  availableModels: readonly ModelOption[];
  /** With the whole new chain, at every edit. */
  onChange: (chain: ModelChain) => void;
  onRefresh: () => void;
  refreshing: boolean;
  /** Without it every provider is allowed. */
  allowedProviders?: readonly string[] | undefined;
}

/** A primary model and its fallbacks. It keeps nothing and saves nothing. */
export function ModelChainEditor({
  model,
  fallbackModels,
  availableModels,
  onChange,
  onRefresh,
  refreshing,
  allowedProviders,
}: ModelChainEditorProps) {
  const rowKeys = useRowKeys(fallbackModels);
  const hasNoOptions = availableModels.length === 0;
  if (hasNoOptions && !model && fallbackModels.length === 0) {
    return (
      <p className="text-ink-muted">
        No models available. Add API keys in Settings to get started.
      </p>
    );
  }

  const { visible, forFallback, nextFallback, lacksSavedModel } = chainChoices(
    [model, ...fallbackModels],
    availableModels,
    allowedProviders,
  );
  return (
    <div className="flex flex-col gap-3">
      <div className="flex flex-col gap-1.5">
        <div className="flex items-end gap-2">
          <GroupedModelSelect
            label="Primary model"
            value={model}
            models={visible}
            onChange={(chosen) => onChange(withPrimary({ model, fallbackModels }, chosen))}
          />
          <IconButton
            label="Refresh models"
            tooltip="Refresh model list"
            disabled={refreshing}
            onClick={onRefresh}
          >
            {refreshing ? <Spinner /> : <RefreshCw />}
          </IconButton>
        </div>
        {visible.some(({ available }) => !available) && <NeedsKeyHint />}
      </div>

      {fallbackModels.length > 0 && (
        <fieldset className="min-w-0">
          <legend className={`mb-1.5 ${LABEL_CLASS}`}>Fallback models (in order)</legend>
          <ol className="flex flex-col gap-2">
            {fallbackModels.map((id, at) => (
              <li key={rowKeys[at]} className="flex items-center gap-2">
                <span className="w-4 text-ink-faint tabular-nums">{at + 1}.</span>
                <GroupedModelSelect
                  label={`Fallback model ${at + 1}`}
                  labelHidden
                  value={id}
                  models={forFallback(id)}
                  onChange={(chosen) =>
                    onChange({ model, fallbackModels: fallbackModels.with(at, chosen) })
                  }
                />
                <IconButton
                  label="Remove fallback"
                  onClick={() =>
                    onChange({ model, fallbackModels: fallbackModels.toSpliced(at, 1) })
                  }
                >
                  <X />
                </IconButton>
              </li>
            ))}
          </ol>
        </fieldset>
      )}

      {lacksSavedModel && (
        <p className="text-small text-warn">
          A saved model is not in the current list. It stays saved until you choose another model.
          {hasNoOptions && " Add API keys in Settings to get more models."}
        </p>
      )}
      {nextFallback && (
        <Button
          look="quiet"
          size="small"
          className="-ml-2.5 self-start"
          onClick={() => onChange({ model, fallbackModels: [...fallbackModels, nextFallback] })}
        >
          + Add fallback
        </Button>
      )}
    </div>
  );
}

interface GroupedModelSelectProps extends FieldProps {
  value: string;
  models: readonly ModelOption[];
  onChange: (value: string) => void;
}

function GroupedModelSelect({ models, ...select }: GroupedModelSelectProps) {
  const providerLabel = useProviderLabel();
  const { value } = select;
  // Without an entry of its own the drop-down would show its first model as if that were chosen.
  const unlisted = models.some((option) => option.value === value)
    ? []
    : [{ value, label: value && `${value} (not in current list)`, disabled: true }];
  // Two providers may share a label, and then share a group.
  const groups = Array.from(
    Map.groupBy(models, ({ provider }) => providerLabel(provider)),
    ([label, options]) => ({
      label,
      options: options.map((option) => ({ ...option, disabled: !option.available })),
    }),
  );
  return (
    <Select compact className="min-w-0 flex-1" options={[...unlisted, ...groups]} {...select} />
  );
}

/**
 * A row stays the same when its model is changed, and keeps the focus. When one is removed it is that one
 * which goes: with their places for keys, the next model would slip under the press.
 */
function useRowKeys(models: readonly string[]): readonly number[] {
  const [known, setKnown] = useState({ models, keys: [...models.keys()] });
  if (known.models === models) return known.keys;
  const { keys } = known;
  const removed = known.models.findIndex((model, at) => model !== models[at]);
  const left =
    models.length < keys.length ? keys.toSpliced(removed, keys.length - models.length) : keys;
  const unused = Math.max(-1, ...keys) + 1;
  const now = { models, keys: models.map((_, at) => left[at] ?? unused + at) };
  setKnown(now);
  return now.keys;
}
