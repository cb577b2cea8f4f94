import { Download } from "lucide-react";
import { type FormEvent, useRef, useState } from "react";
import { bringMadeIntoView } from "../../asking/bring-made-into-view.ts";
import { untilKnown } from "../../asking/outcome-unknown.ts";
import { useRefusal } from "../../asking/use-refusal.ts";
import { useWrite } from "../../asking/use-write.ts";
import { useDraft } from "../../drafts/drafts.ts";
import { scanWarning } from "../../hq-state/plugin-scans.ts";
import { usePluginsStore } from "../../hq-state/plugins-store.ts";
import { useUnderWay } from "../../hq-state/use-under-way.ts";
import { Button } from "../../ui/button.tsx";
import { TitledCard } from "../../ui/card.tsx";
import { FailureNotice } from "../../ui/failure-notice.tsx";
import { TextField } from "../../ui/field.tsx";
import { InSight } from "../../ui/in-sight.tsx";
import { Notice } from "../../ui/notice.tsx";

export function InstallPanel() {
  const draft = useDraft("hq", "plugin to install", { source: "", name: "" });
  const { source, name } = draft.value;
  const { failure, run } = useWrite(["The plugin", "installed"]);
  const [isInstalling, underWay] = useUnderWay("a plugin's install");
  // About a plugin that was installed all the same.
  const [warning, setWarning] = useRefusal("The new plugin");
  const [note, setNote] = useState<string | null>(null);
  const sourceField = useRef<HTMLInputElement>(null);
  const error = failure ?? warning;

  async function install() {
    const request = { source: source.trim(), ...(name.trim() && { name: name.trim() }) };
    const answer = await untilKnown(usePluginsStore.getState().install(request), setWarning);
    setWarning(scanWarning("installed" in answer ? answer.installed.name : answer.name));
    if ("installed" in answer && answer.note) setNote(`Installed; reload pending. ${answer.note}`);
  }

  function submit(event: FormEvent) {
    event.preventDefault();
    // The button stays off once its source is gone, and would lose the focus.
    sourceField.current?.focus();
    setWarning(null);
    setNote(null);
    underWay(async () => {
      if (await run(() => bringMadeIntoView(install()))) draft.letGo();
    });
  }

  const field = { compact: true, spellCheck: false, readOnly: isInstalling };
  return (
    <>
      <TitledCard level={3} title="Install plugin">
        <form className="flex flex-col gap-3" onSubmit={submit}>
          <TextField
            {...field}
            ref={sourceField}
            label="Source"
            placeholder="git:owner/repo, https://example.com/plugin.tar.gz or /path/to/folder"
            value={source}
            onChange={(event) => draft.write({ source: event.currentTarget.value, name })}
          />
          <TextField
            {...field}
            label="Name (optional)"
            placeholder="Auto-detected from manifest if omitted"
            value={name}
            onChange={(event) => draft.write({ source, name: event.currentTarget.value })}
          />
          {note && (
            <Notice tone="warn" role="status">
              {note}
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
      {/* The page has gone on to the new plugin, and the warning is about that one. */}
      {error && (
        <InSight>
          <FailureNotice>{error}</FailureNotice>
        </InSight>
      )}
    </>
  );
}
