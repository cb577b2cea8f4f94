import { useEffect, useRef, useState } from "react";
import type { SkillRecord } from "../../../shared/agents.ts";
import { useWrite } from "../../asking/use-write.ts";
import { draftKey, keepDraft, useDraft } from "../../drafts/drafts.ts";
import { focusUnlessWriting } from "../../hands/focus-unless-writing.ts";
import { useFocusAfter } from "../../hands/use-focus-after.ts";
import { isEditable, skillKey, useAgentSkillsStore } from "../../hq-state/agent-skills-store.ts";
import { Badge } from "../../ui/badge.tsx";
import { bringIntoViewOnceRead } from "../../ui/bring-into-view.ts";
import { Button } from "../../ui/button.tsx";
import { TextArea } from "../../ui/field.tsx";
import { FoldingCard } from "../../ui/folding-card.tsx";
import { ReadFailure, Reading } from "../../ui/read-state.tsx";
import { NotSaved } from "../not-saved.tsx";
import type { OpenForm } from "../use-open-forms.ts";
import { Lessons } from "./lessons.tsx";
import { SkillForm } from "./skill-forms.tsx";
import { useLessons, useSkillContent } from "./use-skill-details.ts";

const SOURCE_LABEL: Readonly<Record<string, string>> = {
  managed: "Managed",
  agent: "Agent",
  remote: "Remote",
  plugin: "Plugin",
};

interface SkillCardProps {
  agentId: string;
  skill: SkillRecord;
  form: OpenForm;
}

export function SkillCard({ agentId, skill, form }: SkillCardProps) {
  const { name, description, source } = skill;
  const [isOpen, setOpen] = useState(false);
  const { busy: isRemoving, run: attempt } = useWrite([name, "removed"]);
  const draft = draftKey(`agent:${agentId}`, draftOf(skill));

  const editButton = useRef<HTMLButtonElement>(null);
  // Its neighbours, "Remove" and "Retire", act at once: the next press must not be theirs.
  useFocusAfter(form.isOpen, editButton);
  const edit = () => {
    setOpen(true);
    form.setOpen(true);
  };
  const remove = () =>
    attempt(async () => {
      await useAgentSkillsStore.getState().remove(agentId, name);
      keepDraft(draft, undefined);
      form.setOpen(false);
    });

  const title = (
    <>
      <span className={isOpen ? "wrap-anywhere" : "truncate"}>{name}</span>
      <Badge tone={source === "agent" ? "accent" : "neutral"}>
        {SOURCE_LABEL[source] ?? source}
      </Badge>
      {!(isOpen && form.isOpen) && <NotSaved agentId={agentId} field={draftOf(skill)} />}
    </>
  );
  const actions = isEditable(skill) && !form.isGone && (
    <>
      <Button ref={editButton} look="quiet" size="small" aria-label={`Edit ${name}`} onClick={edit}>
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
    <FoldingCard open={isOpen} onOpenChange={setOpen} {...{ title, summary, actions }}>
      <Details agentId={agentId} skill={skill} form={form} onClose={() => form.setOpen(false)} />
    </FoldingCard>
  );
}

const draftOf = (skill: SkillRecord): string => `skill ${skillKey(skill)}`;

/** Read anew at each opening of the card: the agent may have changed them. */
function Details(props: SkillCardProps & { onClose: () => void }) {
  const { agentId, skill, form, onClose } = props;
  const { name } = skill;
  const { content, failure, reload, put } = useSkillContent(agentId, skill);
  const [book, setBook] = useLessons(agentId, skill);
  const draft = useDraft(`agent:${agentId}`, draftOf(skill), content ?? "");
  const text = form.isOpen && draft.isEdited ? draft.value : content;
  const holdsNothing = form.isGone && text === undefined;
  useEffect(() => {
    if (holdsNothing) form.setOpen(false);
  }, [holdsNothing, form]);

  if (!form.isOpen && book) return <Lessons {...{ agentId, name, book }} onChange={setBook} />;
  if (text === undefined && failure) return <ReadFailure onRetry={reload}>{failure}</ReadFailure>;
  if (text === undefined || (!form.isOpen && book === undefined)) {
    return <Reading>Loading…</Reading>;
  }
  if (!form.isOpen) return <Instructions text={text} />;
  const save = async () =>
    put(await useAgentSkillsStore.getState().edit(agentId, name, draft.over));
  return (
    <SkillForm
      submitLabel="Save"
      id={`${agentId} ${draftOf(skill)}`}
      draft={draft}
      isGone={form.isGone}
      onSubmit={save}
      onClose={onClose}
    >
      <TextArea
        mono
        ref={focusUnlessWriting}
        labelHidden
        label={`Instructions of ${name}`}
        rows={10}
        value={text}
        onChange={(event) => draft.write(event.target.value)}
      />
    </SkillForm>
  );
}

const Instructions = ({ text }: { text: string }) => (
  <pre
    ref={bringIntoViewOnceRead}
    data-selectable
    className="wrap-anywhere max-h-64 scroll-mt-24 scroll-mb-12 overflow-y-auto whitespace-pre-wrap font-mono text-ink-muted text-small"
  >
    {text}
  </pre>
);
