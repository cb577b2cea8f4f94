import { ChevronRight } from "lucide-react";
import { useState } from "react";
import { useWrite } from "../../lib/use-write.ts";
import { Button } from "../../ui/button.tsx";
import { Card } from "../../ui/card.tsx";
import { TextArea } from "../../ui/field.tsx";

interface SkillsConfigStripProps {
  paths: readonly string[];
  disabled: boolean;
  onSave: (paths: readonly string[]) => Promise<void>;
}

export function SkillsConfigStrip({ paths, disabled, onSave }: SkillsConfigStripProps) {
  const [isOpen, setOpen] = useState(false);
  // Only its own save drops a draft: the list is reloaded after every change of a skill.
  const [draft, setDraft] = useState<string | null>(null);
  const { busy: saving, run: attempt } = useWrite("The skill directories could not be saved");
  const text = draft ?? paths.join("\n");
  const save = () =>
    attempt(
      () => onSave(text.split("\n").flatMap((line) => line.trim() || [])),
      () => setDraft(null),
    );
  return (
    <div className="flex flex-col gap-2">
      <Button
        look="quiet"
        size="small"
        className="group -ml-2.5 self-start"
        aria-expanded={isOpen}
        disabled={disabled}
        onClick={() => setOpen(!isOpen)}
      >
        <ChevronRight className="transition-transform duration-100 group-aria-expanded:rotate-90" />
        Skill directories
      </Button>
      {isOpen && !disabled && (
        <Card className="flex flex-col gap-3">
          <TextArea
            mono
            rows={3}
            label="Extra skill directories (one per line)"
            spellCheck={false}
            readOnly={saving}
            value={text}
            onChange={(event) => setDraft(event.target.value)}
          />
          <Button className="self-end" busy={saving} onClick={save}>
            Save paths
          </Button>
        </Card>
      )}
    </div>
  );
}
