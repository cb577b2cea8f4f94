import { Download } from "lucide-react";
import { type FormEvent, useState } from "react";
import type { PluginInstallAnswer } from "../../../shared/integrations.ts";
import { usePluginsStore } from "../../hq-state/plugins-store.ts";
import { plainError } from "../../lib/ipc-error.ts";
import { Button } from "../../ui/button.tsx";
import { TitledCard } from "../../ui/card.tsx";
import { TextField } from "../../ui/field.tsx";
import { Notice } from "../../ui/notice.tsx";

interface Outcome {
  /** The failure, or the warning about a plugin that was installed all the same. */
  readonly error?: string;
  readonly note?: string;
}

export function InstallPanel() {
  const [source, setSource] = useState("");
  const [name, setName] = useState("");
  const [outcome, setOutcome] = useState<Outcome>({});
  const [isInstalling, setInstalling] = useState(false);

  async function install(event: FormEvent) {
    event.preventDefault();
    setOutcome({});
    setInstalling(true);
    try {
      const request = { source: source.trim(), ...(name.trim() && { name: name.trim() }) };
      setOutcome(outcomeOf(await usePluginsStore.getState().install(request)));
      setSource("");
      setName("");
    } catch (failure) {
      setOutcome({ error: plainError(failure) });
    }
    setInstalling(false);
  }

  const field = { compact: true, spellCheck: false, readOnly: isInstalling };
  return (
    <TitledCard level={3} title="Install plugin">
      <form className="flex flex-col gap-3" onSubmit={install}>
        <TextField
          {...field}
          label="Source"
          placeholder="git:owner/repo, https://example.com/plugin.tar.gz or /path/to/folder"
          value={source}
          onChange={(event) => setSource(event.currentTarget.value)}
        />
        <TextField
          {...field}
          label="Name (optional)"
          placeholder="Auto-detected from manifest if omitted"
          value={name}
          onChange={(event) => setName(event.currentTarget.value)}
        />
        {outcome.error && (
          <Notice tone="bad" role="alert" className="wrap-anywhere">
            {outcome.error}
          </Notice>
        )}
        {outcome.note && (
          <Notice tone="warn" role="status">
            {outcome.note}
          </Notice>
        )}
        <Button
          type="submit"
          look="primary"
          className="self-start"
          busy={isInstalling}
          disabled={source.trim() === ""}
        >
          {!isInstalling && <Download aria-hidden="true" />}
          {isInstalling ? "Installing..." : "Install"}
        </Button>
      </form>
    </TitledCard>
  );
}

function outcomeOf(answer: PluginInstallAnswer): Outcome {
  const { installed, note } = "installed" in answer ? answer : { installed: answer, note: "" };
  const { scanVerdict, scanReasons = [] } = installed;
  const warning = [`Warning: scan verdict is "${scanVerdict}".`, ...scanReasons].join(" ");
  return {
    ...((scanVerdict === "suspicious" || scanVerdict === "dangerous") && { error: warning }),
    ...(note && { note: `Installed; reload pending. ${note}` }),
  };
}
