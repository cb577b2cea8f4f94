/*
 * Shows the characters as chips in a scrolling list and keeps two orders apart: elements follow
 * the model, while the CSS order property shows them by urgency. The same urgency order drives the
 * arrow keys and picks the one chip that Tab reaches. Focusing a chip stores its agent as active,
 * which moves that tab stop. A visually hidden live region speaks the queued announcements.
 */
import { memo, useRef, useState } from "react";
import { cx } from "../../ui/cx.ts";
import { overflowFade, useOverflowFade } from "../../ui/overflow-fade.ts";
import { GLYPH_ICON } from "../glyph-icons.ts";
import type { CharacterModel, OfficeModel, StateKind } from "../model/model.ts";
import { glyphText, stateText } from "../model/wording.ts";
import { moveFocus, rovingAgent } from "../roving.ts";
import { useAnnouncements } from "./use-announcements.ts";

const PARTIAL_NOTICE = "Some agents have no loaded chat yet";
const ROSTER_FADE = overflowFade(8);
const ROWS = 2;
const CHIP_H = 24;
const CHIP_GAP = 4;
const PADDING = 8;
/**
 * Two chips of 24 with one gap of 4 make 52, and the padding brings rosterHeight to 68. Further
 * rows scroll.
 */
const LIST_H = ROWS * (CHIP_H + CHIP_GAP) - CHIP_GAP;

/** Without the notice of a partial list. */
export const rosterHeight = LIST_H + 2 * PADDING;

/**
 * Kinds without an entry keep the button's muted colour.
 */
const TINT: Partial<Record<StateKind, string>> = {
  needs_you: "text-warn",
  errored: "text-bad",
  working: "text-good",
};

/** Everyone in two rows of chips, those first who need attention. */
export function OfficeRoster({
  model,
  onJump,
}: {
  model: OfficeModel;
  onJump(agentId: string): void;
}) {
  const list = useRef<HTMLUListElement>(null);
  const more = useOverflowFade(list);
  // Null until a chip has had the focus. Then, or when the active agent has left, the first chip
  // in order is the tab stop.
  const [active, setActive] = useState<string | null>(null);
  // Its number keys the span below, so a repeated text mounts a new element and the live region
  // changes even though the words do not.
  const announcement = useAnnouncements(model);
  // Keys must follow what is seen, not the document. Chips differ in width and wrap freely, so
  // moveFocus gets one column, and up and down step by one chip like left and right.
  const order = rosterOrder(model.characters);
  const roving = rovingAgent(order, active);

  return (
    <div className="relative shrink-0" style={{ padding: PADDING }}>
      <p aria-live="polite" className="mb-1 px-1 text-ink-muted text-micro empty:mb-0">
        {model.partial ? PARTIAL_NOTICE : null}
      </p>
      <ul
        ref={list}
        aria-label="Roster"
        data-overflow={more ? "more" : "end"}
        className="flex flex-wrap content-start overflow-y-auto contain-strict"
        style={{ height: LIST_H, gap: CHIP_GAP, ...(more && ROSTER_FADE) }}
        onKeyDown={(event) => moveFocus(event, order, 1)}
      >
        {/* The chips keep their places in the document, or a move would cost one its focus. */}
        {model.characters.map((character) => (
          <RosterChip
            key={character.agentId}
            character={character}
            order={order.indexOf(character.agentId)}
            roving={character.agentId === roving}
            jump={onJump}
            activate={setActive}
          />
        ))}
      </ul>
      <p aria-live="polite" className="sr-only">
        {announcement && <span key={announcement.number}>{announcement.text}</span>}
      </p>
    </div>
  );
}

/**
 * Takes its place as a number and the tab stop as a boolean, so a new order array alone renders no
 * chip again. This holds as long as the character and onJump keep their identity.
 */
const RosterChip = memo(function RosterChip({
  character,
  order,
  roving,
  jump,
  activate,
}: {
  character: CharacterModel;
  order: number;
  roving: boolean;
  jump(agentId: string): void;
  activate(agentId: string): void;
}) {
  const { agentId, name, glyph, state, dimmed } = character;
  const Icon = GLYPH_ICON[glyph];
  return (
    <li data-row className="max-w-full" style={{ order, height: CHIP_H }}>
      <button
        type="button"
        data-agent-id={agentId}
        aria-label={`${name}, ${glyphText(character)}`}
        tabIndex={roving ? 0 : -1}
        className="flex h-full max-w-full items-center gap-1.5 rounded-control bg-raised px-2 text-ink-muted text-small transition-colors duration-100 hover:bg-line"
        onFocus={() => activate(agentId)}
        onClick={() => jump(agentId)}
      >
        <Icon aria-hidden size={12} className={cx("shrink-0", TINT[state.kind])} />
        <span
          title={name}
          className={cx("max-w-28 shrink-0 truncate font-medium", !dimmed && "text-ink")}
        >
          {name}
        </span>{" "}
        <span className="truncate">{stateText(character)}</span>
      </button>
    </li>
  );
});

function rosterOrder(characters: readonly CharacterModel[]): string[] {
  const rank = ({ beacon, state }: CharacterModel) => {
    // A beacon outranks the state, so a working character with one still comes first.
    if (beacon) return 0;
    return state.kind === "working" ? 1 : 2;
  };
  // toSorted copies, which leaves the model untouched, and is stable: ranks 2, 0, 1, 0 for a, b,
  // c, d give b, d, c, a.
  return characters.toSorted((a, b) => rank(a) - rank(b)).map(({ agentId }) => agentId);
}
