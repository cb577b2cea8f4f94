/*
 * Edits an agent's extra skill directories as text, one per line, in a card that folds open. The
 * text lives in a draft, so folding the card keeps an edit and the button then carries a "Not
 * saved" badge. Saving turns the text back into a list of paths and lets go of the draft once the
 * write has succeeded.
 */
import { useState } from "react";
import { useWrite } from "../../asking/use-write.ts";
import { useDraft } from "../../drafts/drafts.ts";
import { useAgentSkillsStore } from "../../hq-state/agent-skills-store.ts";
import { Badge } from "../../ui/badge.tsx";
import { Button } from "../../ui/button.tsx";
import { Card } from "../../ui/card.tsx";
import { Chevron } from "../../ui/chevron.tsx";
import { TextArea } from "../../ui/field.tsx";

interface SkillsConfigStripProps {
  agentId: string;
  paths: readonly string[];
  disabled: boolean;
}

export function SkillsConfigStrip({ agentId, paths, disabled }: SkillsConfigStripProps) {
  const [isOpen, setOpen] = useState(false);
  const draft = useDraft(`agent:${agentId}`, "skill directories", paths.join("\n"));
  const { busy: saving, run: attempt } = useWrite(["The skill directories", "saved"]);
  const save = async () => {
    // Given to `savePaths` as a function, so the new list is worked out from the paths it is
    // called with and not from the `paths` of this render. Lines are trimmed and blank ones
    // dropped, because flatMap adds nothing for an empty array: " /a \n\n/b" gives ["/a", "/b"].
    const pathsFrom = (held: readonly string[]) =>
      draft
        .over(held.join("\n"))
        .split("\n")
        .flatMap((line) => line.trim() || []);
    const { savePaths } = useAgentSkillsStore.getState();
    // After a failed save the draft stays, so the edit can be sent again.
    if (await attempt(() => savePaths(agentId, pathsFrom))) draft.letGo();
  };
  return (
    <div className="flex flex-col gap-2">
      <Button
        look="quiet"
        size="small"
        className="-ml-2.5 self-start"
        aria-expanded={isOpen}
        disabled={disabled}
        onClick={() => setOpen(!isOpen)}
      >
        <Chevron />
        Skill directories
        {!isOpen && draft.isEdited && <Badge tone="warn">Not saved</Badge>}
      </Button>
      {isOpen && !disabled && (
        <Card className="flex flex-col gap-3">
          <TextArea
            mono
            rows={3}
            label="Extra skill directories (one per line)"
            spellCheck={false}
            readOnly={saving}
            value={draft.value}
            onChange={(event) => draft.write(event.target.value)}
          />
          <Button className="self-end" busy={saving} onClick={save}>
            Save paths
          </Button>
        </Card>
      )}
    </div>
  );
}
