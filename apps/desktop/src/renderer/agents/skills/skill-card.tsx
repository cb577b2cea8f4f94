import { useState } from "react";
import type { SkillRecord } from "../../../shared/agents.ts";
import { isEditable, useAgentSkillsStore } from "../../hq-state/agent-skills-store.ts";
import { useDraft } from "../../hq-state/drafts.ts";
import { useWrite } from "../../lib/use-write.ts";
import { Badge } from "../../ui/badge.tsx";
import { Button } from "../../ui/button.tsx";
import { TextArea } from "../../ui/field.tsx";
import { FoldingCard } from "../../ui/folding-card.tsx";
import { ReadFailure, Reading } from "../../ui/read-state.tsx";
import { Lessons } from "./lessons.tsx";
import { SkillForm } from "./skill-forms.tsx";
import { useLessons, useSkillContent } from "./use-skill-details.ts";

const SOURCE_LABEL: Readonly<Record<string, string>> = {
  managed: "Managed",
  agent: "Agent",
  remote: "Remote",
  plugin: "Plugin",
};

export function SkillCard({ agentId, skill }: { agentId: string; skill: SkillRecord }) {
  const { name, description, source } = skill;
  const [isOpen, setOpen] = useState(false);
  /** With what is being saved, since the instructions are read anew then. */
  const [editing, setEditing] = useState<{ readonly sent?: string } | null>(null);
  const { content, error, forget } = useSkillContent(agentId, skill, isOpen);
  const [book, setBook] = useLessons(agentId, skill, isOpen);
  const { busy: isRemoving, run: attempt } = useWrite(`${name} could not be removed`);
  const draft = useDraft(`agent:${agentId}`, `skill ${source}/${name}`, content ?? "");
  const text = editing && draft.isEdited ? draft.value : (editing?.sent ?? content);

  const openOrClose = (open: boolean) => {
    setOpen(open);
    // The agent may have changed them by the time the card is opened again.
    if (!open) forget();
  };
  const edit = () => {
    setOpen(true);
    setEditing(editing ?? {});
  };
  const remove = () =>
    attempt(() => useAgentSkillsStore.getState().remove(agentId, name).then(draft.letGo));

  function body() {
    if (!editing && book) return <Lessons {...{ agentId, name, book }} onChange={setBook} />;
    if (text === undefined && error) return <ReadFailure onRetry={forget}>{error}</ReadFailure>;
    if (text === undefined || (!editing && book === undefined)) return <Reading>Loading…</Reading>;
    if (!editing) return <Instructions text={text} />;
    return (
      <SkillForm
        submitLabel="Save"
        draft={draft}
        onSubmit={() => {
          setEditing({ sent: text });
          return useAgentSkillsStore.getState().edit(agentId, name, text);
        }}
        onClose={() => {
          setEditing(null);
          forget();
        }}
      >
        <TextArea
          mono
          autoFocus
          labelHidden
          label={`Instructions of ${name}`}
          rows={10}
          value={text}
          onChange={(event) => {
            setEditing({});
            draft.write(event.target.value);
          }}
        />
      </SkillForm>
    );
  }

  const title = (
    <>
      <span className="truncate">{name}</span>
      <Badge tone={source === "agent" ? "accent" : "neutral"}>
        {SOURCE_LABEL[source] ?? source}
      </Badge>
    </>
  );
  const actions = isEditable(skill) && (
    <>
      <Button look="quiet" size="small" aria-label={`Edit ${name}`} onClick={edit}>
        Edit
      </Button>
      <Button
        look="quiet"
        size="small"
        aria-label={`Remove ${name}`}
        busy={isRemoving}
        onClick={remove}
      >
        Remove
      </Button>
    </>
  );
  const summary = isOpen ? (
    <span className="wrap-anywhere whitespace-normal">{description}</span>
  ) : (
    description
  );
  return (
    <FoldingCard open={isOpen} onOpenChange={openOrClose} {...{ title, summary, actions }}>
      {body()}
    </FoldingCard>
  );
}

const Instructions = ({ text }: { text: string }) => (
  <pre
    data-selectable
    className="wrap-anywhere max-h-64 overflow-y-auto whitespace-pre-wrap font-mono text-ink-muted text-small"
  >
    {text}
  </pre>
);
