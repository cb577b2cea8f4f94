import { useId } from "react";
import { useUIStore } from "../../lib/ui-store.ts";
import {
  CREWLET_KINDS,
  CREWLETS,
  type CrewletKind,
  companionCharacter,
  parseCompanionSelection,
} from "../../pets/crewlets.ts";
import { PetThumbnail } from "../../pets/pet-thumbnail.tsx";
import { TitledCard } from "../../ui/card.tsx";
import { Checkbox } from "../../ui/checkbox.tsx";
import { choiceClass } from "../../ui/choice.ts";
import { cx } from "../../ui/cx.ts";
import { LABEL_CLASS } from "../../ui/section-heading.tsx";

/** It only writes the preferences: the page's frame opens the companion's window when they change. */
export function CompanionSettings() {
  const { companionVisible, companionSelection, setCompanionVisible, setCompanionSelection } =
    useUIStore();
  const aboutId = useId();
  return (
    <TitledCard
      level={3}
      title="Desktop companion"
      description={
        <span id={aboutId}>
          Optional animated character on your desktop. It does not show agent activity.
        </span>
      }
    >
      <Checkbox checked={companionVisible} describedBy={aboutId} onChange={setCompanionVisible}>
        Show the companion
      </Checkbox>
      {companionVisible && (
        <CrewletPicker
          value={parseCompanionSelection(companionSelection)}
          onChange={setCompanionSelection}
        />
      )}
    </TitledCard>
  );
}

interface CrewletPickerProps {
  value: CrewletKind;
  onChange: (crewlet: CrewletKind) => void;
}

function CrewletPicker({ value, onChange }: CrewletPickerProps) {
  return (
    <fieldset className="min-w-0">
      <legend className={cx("mb-1.5", LABEL_CLASS)}>Appearance</legend>
      <div className="grid @xl:grid-cols-5 grid-cols-3 gap-2">
        {CREWLET_KINDS.map((crewlet) => (
          <button
            key={crewlet}
            type="button"
            aria-pressed={crewlet === value}
            onClick={() => onChange(crewlet)}
            className={cx(choiceClass, "flex flex-col items-center gap-1 p-2 text-small")}
          >
            <span aria-hidden className="flex">
              <PetThumbnail kind={companionCharacter(crewlet)} size={44} />
            </span>
            <span className="text-center">{CREWLETS[crewlet].label}</span>
          </button>
        ))}
      </div>
    </fieldset>
  );
}
