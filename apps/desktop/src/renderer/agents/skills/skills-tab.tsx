/*
 * Puts together an agent's skills tab: the install and create panels, the skill directories and
 * the list of skills with its filter. The store holds the skills, the picker and the error, while
 * the tab itself only remembers which panel is open. An install starts in the form; if the store
 * then has a picker, the form is hidden and the picker takes its place. Panels and directories
 * stay disabled until the skills have been read.
 */
import { useRef, useState } from "react";
import type { SkillRecord } from "../../../shared/agents.ts";
import { draftKey, keepDraft } from "../../drafts/drafts.ts";
import { useFocusAfter } from "../../hands/use-focus-after.ts";
import { skillKey, useAgentSkillsStore } from "../../hq-state/agent-skills-store.ts";
import { useShownAgent } from "../../hq-state/shown-agent.ts";
import { Button } from "../../ui/button.tsx";
import { NothingHere } from "../../ui/empty-state.tsx";
import { Reading } from "../../ui/read-state.tsx";
import { ListFilter, matching } from "../list-filter.tsx";
import { NotSaved } from "../not-saved.tsx";
import { TabError, TabHeading } from "../tab-parts.tsx";
import { useOpenForms } from "../use-open-forms.ts";
import { SkillCard } from "./skill-card.tsx";
import { CreateForm, InstallForm, SKILL_DRAFTS } from "./skill-forms.tsx";
import { SkillPicker } from "./skill-picker.tsx";
import { SkillsConfigStrip } from "./skills-config-strip.tsx";

type Panel = "install" | "create";

/** "step-10" comes after "step-9". */
const BY_NAME = new Intl.Collator(undefined, { numeric: true });

export function SkillsTab({ agentId }: { agentId: string }) {
  const store = useShownAgent(useAgentSkillsStore, agentId);
  const { skills, config, picker, isRead, error } = store;
  // One value for both panels, so opening one closes the other.
  const [panel, setPanel] = useState<Panel | null>(null);
  const buttons = {
    install: useRef<HTMLButtonElement>(null),
    create: useRef<HTMLButtonElement>(null),
  };
  useFocusAfter(panel === "install", buttons.install);
  useFocusAfter(panel === "create", buttons.create);

  /** The choice has taken the place of the source that was typed for it. */
  const forgetSource = () =>
    keepDraft(draftKey(`agent:${agentId}`, SKILL_DRAFTS.install), undefined);
  // Also runs when there is no picker, as when the form is cancelled. The source is left alone
  // then, since the form lets go of its own draft.
  const closePicker = () => {
    // A picker that was left with the tab isn't shown again. Its source then has to stay in the form.
    if (picker && panel === "install") forgetSource();
    store.closePicker();
  };
  // Pressing Install drops a leftover picker whether the panel opens or closes. From a closed
  // panel the typed source is kept and the form is shown; with the picker on show the source is
  // forgotten and the panel closes. Pressing Create leaves the picker in the store, unseen until
  // Install is pressed again and drops it.
  const toggle = (which: Panel) => {
    if (which === "install") closePicker();
    store.clearError();
    setPanel(panel === which ? null : which);
  };
  // The mark for an unsaved draft appears only while its panel is closed, because an open panel
  // shows the text itself.
  const opener = (which: Panel, label: string) => (
    <Button
      ref={buttons[which]}
      size="small"
      aria-expanded={panel === which}
      disabled={!isRead}
      onClick={() => toggle(which)}
    >
      {label}
      {panel !== which && <NotSaved agentId={agentId} field={SKILL_DRAFTS[which]} />}
    </Button>
  );
  const closeInstall = () => {
    closePicker();
    setPanel(null);
  };

  // Until the skills are read the count is false, so the heading shows no number. An error takes
  // away the loading line, which would otherwise go on promising a result.
  return (
    <>
      <TabHeading title="Skills" count={isRead && skills.length}>
        {opener("install", "+ Install")}
        {opener("create", "+ Create")}
      </TabHeading>
      <TabError error={error} canRetry={store.loadFailed} onRetry={() => store.load(agentId)} />
      {panel === "create" && <CreateForm agentId={agentId} onClose={() => setPanel(null)} />}
      {panel === "install" && (
        // Only hidden: once gone, the form would call the install a failure in a toast.
        <div hidden={picker !== null}>
          <InstallForm agentId={agentId} onClose={closeInstall} />
        </div>
      )}
      {panel === "install" && picker && (
        <SkillPicker
          picker={picker}
          onInstall={(choices) => {
            // The panel isn't closed here, so the picker can go on to show the result of each
            // choice.
            forgetSource();
            store.installChoices(agentId, choices);
          }}
          onClose={closeInstall}
        />
      )}
      <SkillsConfigStrip agentId={agentId} paths={config.paths ?? []} disabled={!isRead} />
      {!isRead && error === null && <Reading>Loading…</Reading>}
      {isRead && <SkillList agentId={agentId} skills={skills} />}
    </>
  );
}

/**
 * Shows every row that the filter matches, plus those whose skill was deleted while its form was
 * open.
 */
function SkillList({ agentId, skills }: { agentId: string; skills: readonly SkillRecord[] }) {
  const [query, setQuery] = useState("");
  // May hold more rows than `skills`, as a deleted skill stays for as long as its form is open.
  const rows = useOpenForms(skills, skillKey);
  // Holds the records themselves, looked up by identity. A deleted skill is never among them,
  // which is why the `hidden` test below asks for `isGone` as well. It isn't counted in the
  // matches or the total either.
  const found = new Set(matching(skills, query));
  return (
    <>
      <ListFilter
        noun="skills"
        query={query}
        onChange={setQuery}
        matches={found.size}
        total={skills.length}
      />
      {found.size === 0 && (
        <NothingHere>{query === "" ? "No skills yet." : `No skills match “${query}”.`}</NothingHere>
      )}
      <ul className="flex flex-col gap-2">
        {rows
          .toSorted(([a], [b]) => BY_NAME.compare(a.name, b.name))
          .map(([skill, form]) => (
            // Only hidden, so that a draft outlasts the filter.
            <li key={skillKey(skill)} hidden={!found.has(skill) && !form.isGone}>
              <SkillCard agentId={agentId} skill={skill} form={form} />
            </li>
          ))}
      </ul>
    </>
  );
}
