import { resolveFurniture } from "../../pets/art/resolve.ts";
import { MOOD_COLLARS } from "../../pets/moods.ts";
import { cx } from "../../ui/cx.ts";
import { GLYPH_ICON } from "../glyph-icons.ts";
import type { CharacterBubble, CharacterModel } from "../model/model.ts";
import { stateText } from "../model/wording.ts";
import { deskBelow, type OfficeLayout, PLATE_GAP_WALK } from "../room/layout.ts";
import { isMoving, type WalkState } from "../room/walk.ts";
import { type BubblePlace, placeBadge } from "./bubbles.ts";

// Each of these is placed from the feet of its character.

const SIGN_SIDE = 5;
const PLATE_REASON_MIN_W = 180;
const PLATE_GAP = 6;
/** The side of the square that, turned, is a speech's tail. */
const SPEECH_TAIL = 8;
/** The sides of the squares in a thought's tail. */
const DOTS = [5, 3, 2];

interface Worn {
  character: CharacterModel;
  layout: OfficeLayout;
}

export function OfficeBadge({ character, layout, height }: Worn & { height: number }) {
  const Icon = GLYPH_ICON[character.glyph];
  const { left, top, side } = placeBadge(height, layout);
  return (
    <span
      data-badge={character.glyph}
      className={cx(
        "absolute grid place-content-center rounded-small border bg-panel",
        character.mood === "idle" ? "border-line-strong" : "border-current",
      )}
      style={{
        left,
        top,
        width: side,
        height: side,
        color: MOOD_COLLARS[character.mood],
      }}
    >
      <Icon aria-hidden size={side - 5} strokeWidth={2.5} />
    </span>
  );
}

/** It lies over everyone who walks by, and a click on it is one on the character. */
export function NamePlate({
  character,
  layout,
  walk,
  buttonId,
}: Worn & { walk: WalkState; buttonId: string }) {
  const { cell, scene, dense, px, pantryPoints } = layout;
  const width = cell.w + 2 * SIGN_SIDE;
  const { x } = walk.pos;
  // On the way it stays under the feet: the scene's edge matters only where a leg ends.
  const left = isMoving(walk)
    ? -width / 2
    : Math.max(0, Math.min(x - width / 2, scene.w - width)) - x;
  const deskFoot = (resolveFurniture("desk")?.foot ?? 0) * px;
  const atDesk = walk.activity === "at_desk";
  const top = atDesk ? deskBelow(layout) - deskFoot : PLATE_GAP_WALK;
  const [spot, next] = pantryPoints;
  const pitch = !atDesk && spot && next ? next.x - spot.x : cell.w;
  return (
    <span className="absolute flex justify-center" style={{ left, top, width }}>
      <label
        htmlFor={buttonId}
        className={cx(
          "pointer-events-auto flex gap-x-1 rounded-small bg-room-plate text-center text-micro leading-3.5",
          px === 1 ? "px-1" : "px-1.5",
          !dense && "flex-col py-px",
        )}
        // Neighbours with long names keep a gap between them.
        style={{ maxWidth: pitch - PLATE_GAP }}
      >
        <span
          className={cx(
            "shrink-0 max-w-full truncate font-medium",
            character.dimmed && "text-ink-muted",
          )}
        >
          {character.name}
        </span>{" "}
        {/* In the pantry a single line has room for the name alone. */}
        {(atDesk || !dense) && (
          <span
            className="truncate text-ink-muted"
            style={character.mood === "idle" ? undefined : { color: MOOD_COLLARS[character.mood] }}
          >
            {cell.w >= PLATE_REASON_MIN_W ? stateText(character) : character.state.label}
          </span>
        )}
      </label>
    </span>
  );
}

export function OfficeBubble({
  character: { beacon, state },
  bubble,
  place: { left, top, width, lineHeight, lines },
  dense,
}: {
  character: CharacterModel;
  bubble: CharacterBubble;
  place: BubblePlace;
  dense: boolean;
}) {
  // The latest words of a reply, and of a path the file's name.
  const tellsMostAtEnd =
    state.live?.phase === "speaking" || (bubble.mono && /^\S*\/\S*$/.test(bubble.line ?? ""));
  const paper = cx("border border-room-outline", beacon ? "bg-room-note" : "bg-room-paper");
  return (
    <div data-bubble={bubble.tone} className="absolute w-0 animate-appear" style={{ top }}>
      <div
        className={cx(
          "rounded-control px-2 text-room-outline",
          lines === 2 && "py-0.5",
          dense ? "text-micro" : "text-small",
          paper,
        )}
        style={{
          // It covers no more than its words need, but doesn't twitch while they stream in.
          width: state.live?.phase === "speaking" ? width : "max-content",
          maxWidth: width,
          lineHeight: `${lineHeight}px`,
          translate: `round(clamp(${left}px, -50%, ${left + width}px - 100%), 1px)`,
        }}
      >
        {(lines === 2 || !bubble.line) && (
          <div className="truncate font-semibold">{bubble.label}</div>
        )}
        {bubble.line && (
          <div
            className={cx("truncate text-left text-room-outline/80", bubble.mono && "font-mono")}
            // What doesn't fit is cut off on the side where the text begins.
            dir={tellsMostAtEnd ? "rtl" : undefined}
          >
            {tellsMostAtEnd ? <bdi dir="ltr">{bubble.line}</bdi> : bubble.line}
          </div>
        )}
      </div>
      {bubble.tone === "speech" ? (
        <div
          className={cx("absolute top-full -translate-1/2 rotate-45 border-t-0 border-l-0", paper)}
          style={{ width: SPEECH_TAIL, height: SPEECH_TAIL }}
        />
      ) : (
        <div className="absolute top-full -left-[3px] mt-0.5 flex w-1.5 flex-col items-center gap-px">
          {DOTS.map((side) => (
            <div key={side} className="bg-room-paper" style={{ width: side, height: side }} />
          ))}
        </div>
      )}
    </div>
  );
}
