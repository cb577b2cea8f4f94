import { X } from "lucide-react";
import { useEffect, useState } from "react";
import type { companionBridge } from "../../shared/bridge-contract.ts";
import { api } from "../lib/api.ts";
import { AnimatedPixelPet } from "../pets/animated-pixel-pet.tsx";
import {
  type CrewletKind,
  companionCharacter,
  DEFAULT_CREWLET,
  parseCompanionSelection,
} from "../pets/crewlets.ts";
import { PET_REGISTRY } from "../pets/registry.generated.ts";
import { CompanionErrorBoundary } from "./error-boundary.tsx";

const CHARACTER_SIZE = 88;

/** This page's bridge has two methods only. */
const companionApi: Pick<typeof api, keyof typeof companionBridge> = api;

export function Widget() {
  const [crewlet, setCrewlet] = useState(DEFAULT_CREWLET);
  useEffect(
    () =>
      companionApi.onCompanionPet((selection) => setCrewlet(parseCompanionSelection(selection))),
    [],
  );
  return (
    <>
      <CompanionErrorBoundary>
        <CompanionCharacter crewlet={crewlet} />
      </CompanionErrorBoundary>
      <CompanionCloseButton />
    </>
  );
}

function CompanionCharacter({ crewlet }: { crewlet: CrewletKind }) {
  return (
    <div aria-hidden className="character">
      <AnimatedPixelPet sprite={PET_REGISTRY[companionCharacter(crewlet)]} size={CHARACTER_SIZE} />
    </div>
  );
}

/** It only asks: the window goes when the main window has switched the companion off. */
function CompanionCloseButton() {
  return (
    <button
      type="button"
      className="close"
      title="Hide companion"
      onClick={() => companionApi.companionHide()}
    >
      <X aria-hidden size={14} strokeWidth={2} />
    </button>
  );
}
