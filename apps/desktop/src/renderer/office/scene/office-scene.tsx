import { useEffect, useRef, useState } from "react";
import { useReducedMotion } from "../../lib/reduced-motion.ts";
import { faceOf } from "../../pets/face-of.ts";
import { plural } from "../../words/plural.ts";
import type { OfficeModel } from "../model/model.ts";
import { useOfficeFlavour } from "../motion/use-office-flavour.ts";
import { warmSheets } from "../motion/warm-sheets.ts";
import type { OfficeLayout } from "../room/layout.ts";
import { buttonOf, moveFocus, rovingAgent } from "../roving.ts";
import { pickBubbles } from "./bubbles.ts";
import { OfficeCharacter } from "./office-character.tsx";
import { OfficeFloor } from "./office-floor.tsx";

const HIGHLIGHT_MS = 1500;

/** A wish to be shown a character; each new object is a new wish. */
export interface Jump {
  readonly agentId: string;
}

export function OfficeScene({
  model,
  layout,
  jump,
  onOpen,
}: {
  model: OfficeModel;
  layout: OfficeLayout;
  jump: Jump | null;
  onOpen(agentId: string): void;
}) {
  const { characters } = model;
  const scene = useRef<HTMLFieldSetElement>(null);
  const reducedMotion = useReducedMotion();
  const world = useOfficeFlavour(characters, layout, reducedMotion);
  const [focusedAgentId, setFocusedAgentId] = useState<string | null>(null);
  const [highlighted, setHighlighted] = useState<string | null>(null);

  const agents = characters.map(({ agentId }) => agentId);
  const faces = agents.map(faceOf).join(" ");
  useEffect(() => warmSheets(faces.split(" ")), [faces]);

  useEffect(() => {
    if (!jump) return;
    const button = buttonOf(scene.current, jump.agentId);
    button?.scrollIntoView({ block: "center", inline: "center" });
    button?.focus({ preventScroll: true });
    setHighlighted(jump.agentId);
    const timer = setTimeout(() => setHighlighted(null), HIGHLIGHT_MS);
    return () => clearTimeout(timer);
  }, [jump]);

  const roving = rovingAgent(agents, focusedAgentId);
  const bubbles = pickBubbles(model, layout);

  return (
    <fieldset
      ref={scene}
      aria-label={`Office floor, ${plural(characters.length, "agent")}`}
      className="relative overflow-clip contain-strict [image-rendering:pixelated]"
      style={{ width: layout.scene.w, height: layout.scene.h }}
      onKeyDown={(event) => moveFocus(event, agents, layout.cols)}
    >
      <OfficeFloor layout={layout} />
      {characters.map((character) => {
        const { agentId } = character;
        // A newcomer has a place in the world before the page is painted.
        const walk = world.byAgent.get(agentId);
        return (
          walk && (
            <OfficeCharacter
              key={agentId}
              character={character}
              walk={walk}
              layout={layout}
              reducedMotion={reducedMotion}
              roving={agentId === roving}
              highlighted={agentId === highlighted}
              bubbleVisible={bubbles.has(agentId)}
              onOpen={onOpen}
              onFocusAgent={setFocusedAgentId}
            />
          )
        );
      })}
    </fieldset>
  );
}
