/*
 * Lets a user write a new skill for an agent or install one from a source, with both forms built
 * on one shared frame. What is typed goes into a draft kept under the agent and the form's field
 * name, and the inputs read from that draft and write back to it. On submit the frame runs the
 * store call that it was given. Success closes the form and then lets go of the draft, while a
 * failure leaves both as they are.
 */
import type { ChangeEvent, FormEvent, ReactNode } from "react";
import { bringMadeIntoView } from "../../asking/bring-made-into-view.ts";
import { useWrite } from "../../asking/use-write.ts";
import { type Draft, useDraft } from "../../drafts/drafts.ts";
import { useAgentSkillsStore } from "../../hq-state/agent-skills-store.ts";
import { useUnderWay } from "../../hq-state/use-under-way.ts";
import { bringIntoView } from "../../ui/bring-into-view.ts";
import { Button } from "../../ui/button.tsx";
import { Card } from "../../ui/card.tsx";
import { FailureLine } from "../../ui/failure-line.tsx";
import { TextArea, TextField } from "../../ui/field.tsx";
import { goneText } from "../use-open-forms.ts";

/** The fields of their drafts. */
export const SKILL_DRAFTS = { create: "new skill", install: "skill to install" } as const;

interface NewSkillProps {
  agentId: string;
  onClose: () => void;
}

/**
 * The draft is keyed by agent, so text begun for one agent doesn't turn up in the form of another.
 * The id given to the frame holds the agent too, which keeps a pending create of one agent from
 * blocking the form of the next.
 */
export function CreateForm({ agentId, onClose }: NewSkillProps) {
  const draft = useDraft(`agent:${agentId}`, SKILL_DRAFTS.create, NEW_SKILL);
  const field = fieldsOf(draft);
  return (
    <Card>
      <SkillForm
        submitLabel="Create"
        id={`${agentId} ${SKILL_DRAFTS.create}`}
        draft={draft}
        onSubmit={() => useAgentSkillsStore.getState().create(agentId, draft.value)}
        onClose={onClose}
      >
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

export function InstallForm({ agentId, onClose }: NewSkillProps) {
  const draft = useDraft(`agent:${agentId}`, SKILL_DRAFTS.install, { source: "", name: "" });
  const field = fieldsOf(draft);
  const { source, name } = draft.value;
  // An empty name is passed as undefined, so the store is told that none was chosen instead of
  // being given "" as the name.
  const install = () => useAgentSkillsStore.getState().install(agentId, source, name || undefined);
  return (
    <Card>
      <SkillForm
        submitLabel="Install"
        id={`${agentId} ${SKILL_DRAFTS.install}`}
        draft={draft}
        note="Installs are text-only and security-scanned; dangerous skills are refused."
        onSubmit={install}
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
  /** The same whenever the form is opened anew. */
  id: string;
  /**
   * The frame only ever lets go of the draft, so it accepts one of any shape; reading and writing
   * the texts is left to the children.
   */
  draft: Pick<Draft<unknown>, "letGo">;
  submitLabel: string;
  note?: string;
  /**
   * When true, the submit button is left out and the notice about the deletion is shown, so Cancel
   * is the only button left.
   */
  isGone?: boolean;
  /** Its success closes the form; after a failure all stays as it was typed. */
  onSubmit: () => Promise<void>;
  onClose: () => void;
  children: ReactNode;
}

export function SkillForm(props: SkillFormProps) {
  const { submitLabel, id, draft, note, isGone, onSubmit, onClose, children } = props;
  const { busy, run: attempt } = useWrite(["The skill", "saved"]);
  // One that is left and opened again while it waits for its answer can't be sent once more.
  const [isSent, send] = useUnderWay(id);
  // Cancelling is what throws the typed text away. It also clears the store's error, which would
  // otherwise stay on show after the form it belongs to has closed.
  const cancel = () => {
    draft.letGo();
    useAgentSkillsStore.getState().clearError();
    onClose();
  };
  // Without preventDefault the browser would submit the form itself and reload the page. The write
  // runs inside `send`, which is tied to `id` and not to this mounted form.
  const submit = (event: FormEvent) => {
    event.preventDefault();
    send(async () => {
      // The draft goes only after a write that succeeded. Letting go of it before the answer would
      // lose the text if the write then failed.
      if (await attempt(() => bringMadeIntoView(onSubmit()), onClose)) draft.letGo();
    });
  };
  // The buttons sit inside the fieldset as well, so Cancel can't be pressed while the write is
  // running.
  return (
    <form ref={bringIntoView} onSubmit={submit}>
      {/* What was typed after sending would go with the form. */}
      <fieldset disabled={busy} className="flex min-w-0 flex-col gap-3">
        {children}
        {isGone && <FailureLine>{goneText("skill")}</FailureLine>}
        <div className="flex items-center gap-2">
          <p className="flex-1 text-ink-faint text-small">{note}</p>
          <Button onClick={cancel}>Cancel</Button>
          {!isGone && (
            <Button type="submit" look="primary" busy={isSent}>
              {submitLabel}
            </Button>
          )}
        </div>
      </fieldset>
    </form>
  );
}

/**
 * Declared below its user, which works because CreateForm reads it only when it renders, after the
 * whole module has been evaluated.
 */
const NEW_SKILL = { name: "", description: "", content: "" };

/** What the field of one text needs. */
const fieldsOf =
  <Texts extends Readonly<Record<string, string>>>({ value, write }: Draft<Texts>) =>
  (key: keyof Texts) => ({
    value: value[key],
    // The draft is replaced as a whole, so the other texts have to be copied along. Typing "a" as
    // the name over { name: "", description: "x", content: "" } writes { name: "a", description:
    // "x", content: "" }.
    onChange: ({ target }: ChangeEvent<HTMLInputElement | HTMLTextAreaElement>) =>
      write({ ...value, [key]: target.value }),
  });
