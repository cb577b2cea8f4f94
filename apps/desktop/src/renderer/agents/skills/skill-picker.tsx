/*
 * Lists the skills found in one pack and lets the user tick which of them to install. The choices,
 * their results and the running flag come in through `picker`; only the ticks are kept here.
 * Installing clears the ticks and hands the selected choices to `onInstall`, and progress then
 * comes back as results looked up by each choice's source. Those results decide which rows can
 * still be ticked, so a failed skill can be tried again and an installed one can't.
 */
import { useId, useRef, useState } from "react";
import { focusUnlessWriting } from "../../hands/focus-unless-writing.ts";
import { useFocusAfter } from "../../hands/use-focus-after.ts";
import {
  pickerStatusText,
  type SkillChoice,
  type SkillInstallResult,
  type SkillPickerState,
} from "../../hq-state/skill-choices.ts";
import { Badge } from "../../ui/badge.tsx";
import { Button } from "../../ui/button.tsx";
import { Card } from "../../ui/card.tsx";
import { Checkbox } from "../../ui/checkbox.tsx";
import { plural } from "../../words/plural.ts";

/**
 * Keyed by the status of a result. A status added to that type needs an entry here, because a row
 * looks its badge up without a fallback.
 */
const RESULT = {
  installing: { word: "Installing…", tone: "neutral" },
  installed: { word: "Installed", tone: "good" },
  failed: { word: "Failed", tone: "bad" },
} as const;

interface SkillPickerProps {
  picker: SkillPickerState;
  onInstall: (choices: readonly SkillChoice[]) => void;
  onClose: () => void;
}

export function SkillPicker({ picker, onInstall, onClose }: SkillPickerProps) {
  const { label, choices, results, running } = picker;
  // Ticks hold the choice objects themselves and are compared by identity. They last only as long
  // as `picker.choices` keeps the same objects from one update to the next.
  const [ticked, setTicked] = useState<readonly SkillChoice[]>([]);
  // Choices that can be installed now. Of five with two installed and one failed, three are open:
  // the two that weren't tried and the failed one.
  const open = choices.filter(({ source }) => isOpen(results.get(source)));
  // Taken from the open choices, not from the ticks, so a tick on a row that is no longer open is
  // never sent. The order is that of the list, whatever the order of ticking.
  const selected = open.filter((choice) => ticked.includes(choice));
  const tick = (choice: SkillChoice, on: boolean) =>
    setTicked(on ? [...ticked, choice] : ticked.filter((other) => other !== choice));
  // The button that asked stays off: nothing is ticked any more.
  const closeButton = useRef<HTMLButtonElement>(null);
  useFocusAfter(running, closeButton);
  // `selected` was worked out in this render, so clearing the ticks first doesn't empty what is
  // handed on.
  const install = () => {
    setTicked([]);
    onInstall(selected);
  };

  // While an install runs, the fieldset turns off all of its buttons, Close among them. "Select
  // all" ticks the open choices only, which includes the failed ones.
  return (
    <Card>
      <fieldset disabled={running} className="flex min-w-0 flex-col gap-3">
        <legend className="sr-only">Skills in {label}</legend>
        <div className="flex items-center gap-1">
          <p className="wrap-anywhere flex-1">
            {label} has {plural(choices.length, "skill")}. Select the skills to install.
          </p>
          <Button
            ref={focusUnlessWriting}
            look="quiet"
            size="small"
            onClick={() => setTicked(open)}
          >
            Select all
          </Button>
          <Button look="quiet" size="small" onClick={() => setTicked([])}>
            Select none
          </Button>
        </div>
        <ul className="relative max-h-64 divide-y divide-line overflow-y-auto rounded-control bg-canvas ring-1 ring-line">
          {choices.map((choice) => (
            <ChoiceRow
              key={choice.source}
              {...choice}
              prefix={`${label}/`}
              result={results.get(choice.source)}
              isTicked={ticked.includes(choice)}
              onTick={(on) => tick(choice, on)}
            />
          ))}
        </ul>
        <div className="flex items-center gap-2">
          <p role="status" className="flex-1 text-ink-muted">
            {pickerStatusText(picker)}
          </p>
          <Button ref={closeButton} onClick={onClose}>
            {results.size > 0 ? "Close" : "Cancel"}
          </Button>
          <Button look="primary" disabled={selected.length === 0} onClick={install}>
            {selected.length > 0 ? `Install selected (${selected.length})` : "Install selected"}
          </Button>
        </div>
      </fieldset>
    </Card>
  );
}

/**
 * No result means that the skill wasn't tried yet. Installing and installed both lock the row.
 */
const isOpen = (result: SkillInstallResult | undefined) => !result || result.status === "failed";

interface ChoiceRowProps extends SkillChoice {
  /** What the sources of a pack begin with: it is read out, but not shown again and again. */
  prefix: string;
  result: SkillInstallResult | undefined;
  isTicked: boolean;
  onTick: (on: boolean) => void;
}

function ChoiceRow({ name, source, prefix, result, isTicked, onTick }: ChoiceRowProps) {
  const noteId = useId();
  // The part of the source that is only read out. With the prefix "owner/pack/" and the name
  // "notes", "owner/pack/notes" is hidden whole, "owner/pack/more/notes" shows "more/notes", and
  // "other/notes" is shown in full. Hidden and shown parts together always give the complete
  // source.
  const unseen = source === prefix + name ? source : source.startsWith(prefix) ? prefix : "";
  const look = result && RESULT[result.status];
  // A row that is installing or installed stays checked although its tick was cleared, since the
  // box is also checked whenever the row isn't open.
  return (
    <li className="px-3 py-2">
      <div className="flex items-center justify-between gap-3">
        <Checkbox
          checked={isTicked || !isOpen(result)}
          disabled={!isOpen(result)}
          describedBy={noteId}
          onChange={onTick}
        >
          <span className="wrap-anywhere text-ink">{name}</span>
        </Checkbox>
        {look && <Badge tone={look.tone}>{look.word}</Badge>}
      </div>
      <div id={noteId} className="wrap-anywhere pl-6.5 text-small">
        <p className="font-mono text-ink-faint">
          <span className="sr-only">{unseen}</span>
          {source.slice(unseen.length)}
        </p>
        {result?.status === "failed" && <p className="text-bad">{result.reason}</p>}
      </div>
    </li>
  );
}
