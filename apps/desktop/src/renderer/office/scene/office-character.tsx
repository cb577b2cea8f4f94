/*
 * Draws one character from its model and its current walk. Activity and state give the pose, the
 * pose gives the sheet, and the sheet's drawn height places the badge and the bubble. Hover and
 * focus are kept here and decide whether the bubble shows unasked rules aside and whether the ring
 * appears. The figure is sorted among the furniture by its feet, while the signs are lifted above
 * the scene.
 */
import { memo, useId, useMemo, useRef, useState } from "react";
import { resolveSheet } from "../../pets/art/resolve.ts";
import { type Pose, WALK_ROW } from "../../pets/art/sheets.ts";
import { faceOf } from "../../pets/face-of.ts";
import { Sprite } from "../../pets/sprite.tsx";
import { cx } from "../../ui/cx.ts";
import type { CharacterModel, StateKind } from "../model/model.ts";
import { glyphText } from "../model/wording.ts";
import { useLeg } from "../motion/use-leg.ts";
import type { OfficeLayout } from "../room/layout.ts";
import { isMoving, type WalkState } from "../room/walk.ts";
import { placeBubble } from "./bubbles.ts";
import { NamePlate, OfficeBadge, OfficeBubble } from "./overlays.tsx";
import { Shadow } from "./pieces.tsx";

/** In art pixels. */
const MASCOT_SHADOW_W = 30;

/**
 * A kind without an entry sits in the "seated" pose.
 */
const DESK_POSE: Partial<Record<StateKind, Pose>> = {
  working: "typing",
  needs_you: "needs",
  errored: "error",
  done: "done",
};

interface OfficeCharacterProps {
  character: CharacterModel;
  walk: WalkState;
  layout: OfficeLayout;
  reducedMotion: boolean;
  roving: boolean;
  highlighted: boolean;
  bubbleVisible: boolean;
  onOpen(agentId: string): void;
  onFocusAgent(agentId: string): void;
}

/** Two layers that walk together: the figure, among the furniture, and its signs, over everything. */
export const OfficeCharacter = memo(function OfficeCharacter(props: OfficeCharacterProps) {
  const { character, walk, layout } = props;
  const { agentId, name, bubble } = character;
  const { sprite, px, scene } = layout;
  const [hovered, setHovered] = useState(false);
  // The kind of focus matters: either one opens the bubble, but the ring is for the keyboard.
  const [focus, setFocus] = useState<"keyboard" | "pointer" | null>(null);
  const id = useId();
  const figure = useRef<HTMLDivElement>(null);
  const signs = useRef<HTMLDivElement>(null);
  // Both layers must get the same walk, or the name and bubble would part from the figure.
  useLeg(figure, walk);
  useLeg(signs, walk);

  const atDesk = walk.activity === "at_desk";
  const pose = poseFor(character, walk);
  const sheet = useMemo(() => resolveSheet(faceOf(agentId), pose), [agentId, pose]);
  // Only the walk has a row for each direction. The cap keeps the row inside a sheet that has
  // fewer rows.
  const row = pose === "walk" ? Math.min(WALK_ROW[walk.facing], sheet.rows - 1) : 0;
  // An idle character holds still at its desk but is animated away from it. Reduced motion stops
  // both.
  const animated = !props.reducedMotion && (character.mood !== "idle" || !atDesk);

  // Top and baseline both count as drawn rows, hence the 1: rows 4 to 27 are 24 rows, or 48 pixels
  // at px 2.
  const height = (sheet.baseline - sheet.top + 1) * px;
  const feet = { left: walk.pos.x, top: walk.pos.y };
  // For the whole leg it stays behind what stands before the leg's upper end.
  const depth = Math.min(walk.from.y, walk.pos.y);
  // Forced signs rise by two scene heights instead of one. In a scene 400 high, feet at 150 put
  // them at 950, over the ordinary signs of others, which reach 800 at most for feet inside the
  // scene.
  const bubbleForced = hovered || focus !== null;
  // The button's own ring would lie behind its desk.
  const isRinged = props.highlighted || focus === "keyboard";
  // The unasked choice counts at the desk alone, because pickBubbles tests for overlaps at the
  // desks' anchors. Away from it, the bubble needs hover or focus.
  const showsBubble = bubble !== null && ((props.bubbleVisible && atDesk) || bubbleForced);
  // Relative to the feet, which are the middle of its lower edge.
  const box = { left: -sprite / 2, top: -sprite, width: sprite, height: sprite };

  // The wrapper has no box of its own, so hovering starts at the button. The signs ignore the
  // pointer, so a bubble cannot hold itself open.
  return (
    <div
      className="contents"
      title={name}
      onPointerOver={() => setHovered(true)}
      onPointerLeave={() => setHovered(false)}
    >
      <div ref={figure} className="absolute" style={{ ...feet, zIndex: depth }}>
        <button
          id={id}
          type="button"
          data-agent-id={agentId}
          data-activity={walk.activity}
          aria-label={[name, glyphText(character), bubble?.line].filter(Boolean).join(", ")}
          tabIndex={props.roving ? 0 : -1}
          className="absolute scroll-my-12 rounded-control"
          style={box}
          onClick={() => props.onOpen(agentId)}
          onFocus={({ currentTarget }) => {
            // The browser's own :focus-visible rule tells the two apart.
            setFocus(currentTarget.matches(":focus-visible") ? "keyboard" : "pointer");
            props.onFocusAgent(agentId);
          }}
          onBlur={() => setFocus(null)}
        >
          <span className="absolute top-full left-1/2">
            <Shadow feet={{ x: 0, y: 0 }} w={MASCOT_SHADOW_W * px} px={px} />
            <Sprite sheet={sheet} row={row} px={px} animated={animated} dimmed={character.dimmed} />
            <OfficeBadge character={character} layout={layout} height={height} />
          </span>
        </button>
      </div>
      <div
        ref={signs}
        aria-hidden
        className="pointer-events-none absolute"
        style={{ ...feet, zIndex: depth + (bubbleForced ? 2 : 1) * scene.h }}
      >
        {isRinged && (
          <div
            className={cx(
              "absolute rounded-control outline-2 outline-accent outline-offset-2",
              props.highlighted && "shadow-[0_0_24px_6px_var(--color-accent)]",
            )}
            style={box}
          />
        )}
        <NamePlate character={character} layout={layout} walk={walk} buttonId={id} />
        {showsBubble && (
          <OfficeBubble
            character={character}
            bubble={bubble}
            place={placeBubble(bubble, walk.pos, height, layout, bubbleForced)}
            dense={layout.dense}
          />
        )}
      </div>
    </div>
  );
});

function poseFor({ state }: CharacterModel, walk: WalkState): Pose {
  // Moving comes before the state, so a desk pose such as "typing" waits until the character sits
  // again. In the pantry it is idle whatever its state.
  if (isMoving(walk)) return "walk";
  return walk.activity === "at_pantry" ? "idle" : (DESK_POSE[state.kind] ?? "seated");
}
