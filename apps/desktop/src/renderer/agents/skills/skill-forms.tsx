import { type ChangeEvent, type ReactNode, useState } from "react";
import { useWrite } from "../../lib/use-write.ts";
import { Button } from "../../ui/button.tsx";
import { Card } from "../../ui/card.tsx";
import { TextArea, TextField } from "../../ui/field.tsx";

interface CreateFormProps {
  onCreate: (skill: { name: string; description: string; content: string }) => Promise<void>;
  onClose: () => void;
}

export function CreateForm({ onCreate, onClose }: CreateFormProps) {
  const [skill, field] = useTexts({ name: "", description: "", content: "" });
  return (
    <Card>
      <SkillForm submitLabel="Create" onSubmit={() => onCreate(skill)} onClose={onClose}>
        <TextField
          compact
          autoFocus
          label="Name"
          placeholder="skill-name (lowercase, hyphens)"
          spellCheck={false}
          {...field("name")}
        />
        <TextField
          compact
          label="Description"
          placeholder="When to use this skill"
          {...field("description")}
        />
        <TextArea mono rows={6} label="Instructions" placeholder="Markdown" {...field("content")} />
      </SkillForm>
    </Card>
  );
}

interface InstallFormProps {
  onInstall: (source: string, name: string | undefined) => Promise<void>;
  onClose: () => void;
}

export function InstallForm({ onInstall, onClose }: InstallFormProps) {
  const [{ source, name }, field] = useTexts({ source: "", name: "" });
  return (
    <Card>
      <SkillForm
        submitLabel="Install"
        note="Installs are text-only and security-scanned; dangerous skills are refused."
        onSubmit={() => onInstall(source, name || undefined)}
        onClose={onClose}
      >
        <TextField
          compact
          autoFocus
          label="Skill source"
          placeholder="git:owner/repo[/subpath][@ref], an https URL, or a local path"
          spellCheck={false}
          {...field("source")}
        />
        <TextField
          compact
          label="Name (optional)"
          placeholder="Leave empty to use the skill's own name"
          spellCheck={false}
          {...field("name")}
        />
      </SkillForm>
    </Card>
  );
}

interface SkillFormProps {
  submitLabel: string;
  note?: string;
  /** Its success closes the form; after a failure all stays as it was typed. */
  onSubmit: () => Promise<void>;
  onClose: () => void;
  children: ReactNode;
}

export function SkillForm({ submitLabel, note, onSubmit, onClose, children }: SkillFormProps) {
  const { busy, run: attempt } = useWrite("The skill could not be saved");
  return (
    <form
      onSubmit={(event) => {
        event.preventDefault();
        attempt(onSubmit, onClose);
      }}
    >
      {/* What was typed after sending would go with the form. */}
      <fieldset disabled={busy} className="flex min-w-0 flex-col gap-3">
        {children}
        <div className="flex items-center gap-2">
          <p className="flex-1 text-ink-faint text-small">{note}</p>
          <Button onClick={onClose}>Cancel</Button>
          <Button type="submit" look="primary" busy={busy}>
            {submitLabel}
          </Button>
        </div>
      </fieldset>
    </form>
  );
}

function useTexts<Key extends string>(empty: Record<Key, string>) {
  const [texts, setTexts] = useState(empty);
  const field = (key: Key) => ({
    value: texts[key],
    onChange: ({ target }: ChangeEvent<HTMLInputElement | HTMLTextAreaElement>) =>
      setTexts({ ...texts, [key]: target.value }),
  });
  return [texts, field] as const;
}
