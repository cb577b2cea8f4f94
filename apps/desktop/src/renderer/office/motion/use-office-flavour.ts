/*
 * Keeps who is where in a ref and moves it on in steps: one before paint when the characters, the
 * layout or the motion setting change, and one on each tick for which the world is due. React
 * state follows only when an agent's state was replaced, so a step that moves nobody draws
 * nothing.
 */
import { useEffect, useEffectEvent, useLayoutEffect, useRef, useState } from "react";
import { seedFor } from "../../lib/random.ts";
import type { CharacterModel } from "../model/model.ts";
import type { OfficeLayout } from "../room/layout.ts";
import { beginFlavour, type FlavourWorld, isDue, stepFlavour } from "../room/movement.ts";
import { tickAt } from "../room/walk.ts";
import { officeTicker } from "./ticker.ts";

/** Makes the wandering differ from one run of the application to the next. */
const SESSION_SEED = Math.floor(Math.random() * 2 ** 32);

/** Who is where. It changes when somebody begins a leg or a stay, never for a mere tick. */
export function useOfficeFlavour(
  characters: readonly CharacterModel[],
  layout: OfficeLayout,
  reducedMotion: boolean,
): FlavourWorld {
  const [drawn, setDrawn] = useState(() => {
    const ids = characters.map(({ agentId }) => agentId);
    return beginFlavour(characters, layout, seedFor(ids, SESSION_SEED), tickAt(officeTicker.now()));
  });
  const world = useRef(drawn);
  const room = useRef(layout);

  const step = useEffectEvent((now: number) => {
    // The room of the last step is compared before it is overwritten below, so a resize bars
    // walking only for the step that first sees the new size.
    const mayWalk = !reducedMotion && !isResized(room.current, layout);
    const before = world.current;
    room.current = layout;
    world.current = stepFlavour(before, characters, layout, tickAt(now), mayWalk);
    if (differs(before, world.current)) setDrawn(world.current);
  });

  // biome-ignore lint/correctness/useExhaustiveDependencies: each of them may move somebody
  useLayoutEffect(() => step(officeTicker.now()), [characters, layout, reducedMotion]);

  // A wanderer count above zero keeps the ticks coming even when no character can wander any more.
  // With reduced motion, only changed inputs cause a step.
  const needsTicks =
    !reducedMotion && (drawn.wanderers > 0 || characters.some(({ canWander }) => canWander));
  useEffect(() => {
    if (!needsTicks) return;
    return officeTicker.subscribe((now) => isDue(world.current, tickAt(now)) && step(now));
  }, [needsTicks]);

  return drawn;
}

const isResized = (a: OfficeLayout, b: OfficeLayout): boolean =>
  a.scene.w !== b.scene.w || a.scene.h !== b.scene.h || a.px !== b.px;

/**
 * States are compared by identity. An agent swapped for another at equal size still counts,
 * because the new id finds undefined in a.
 */
const differs = (a: FlavourWorld, b: FlavourWorld): boolean =>
  a.byAgent.size !== b.byAgent.size ||
  b.byAgent.entries().some(([agentId, state]) => a.byAgent.get(agentId) !== state);
