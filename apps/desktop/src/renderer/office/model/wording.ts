import { plural } from "../../words/plural.ts";
import type { CharacterModel, CharacterState, OfficeModel, StateKind } from "./model.ts";

export function countLine({ characters }: OfficeModel): string {
  const count = (kind: StateKind) => characters.filter(({ state }) => state.kind === kind).length;
  const [working, asking] = [count("working"), count("needs_you")];
  return [
    plural(characters.length, "agent"),
    working > 0 && `${working} working`,
    asking > 0 && `${asking} ${asking === 1 ? "needs" : "need"} you`,
  ]
    .filter(Boolean)
    .join(" · ");
}

/** A state as it is written. */
export function stateText({ state }: CharacterModel): string {
  const reason = needsReason(state);
  return reason ? `${state.label} · ${reason}` : state.label;
}

/** A state as it is spoken. */
export function glyphText({ state }: CharacterModel): string {
  const reason = needsReason(state);
  const text = reason ? `${state.label}: ${reason}` : state.label;
  return state.alsoWorking ? `${text}, also working` : text;
}

export function beaconAnnouncement({ name, state }: CharacterModel): string {
  if (state.kind !== "needs_you") return `${name} ${state.label.toLowerCase()}`;
  return `${name} needs you: ${needsReason(state) ?? "question"}`;
}

const needsReason = ({ needsKind }: CharacterState): string | undefined =>
  needsKind === "account_needs_reauth" ? "new sign-in" : needsKind?.replaceAll("_", " ");
