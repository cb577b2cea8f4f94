import { compareText } from "../../../shared/compare.ts";
import type { Kinds, OfficeAgent } from "./model.ts";

/** The order of characters, desks and sprite kinds. */
export const compareAgents = (a: OfficeAgent, b: OfficeAgent): number =>
  compareText(a.registeredAt, b.registeredAt) || compareText(a.id, b.id);

/** Everyone keeps their look while others come and go; a newcomer gets the rarest one. */
export function stickyKinds(
  previous: Kinds,
  agents: readonly OfficeAgent[],
  kinds: readonly string[],
): Kinds {
  const uses = new Map(kinds.map((kind) => [kind, 0]));
  const assigned: Record<string, string> = {};
  const give = (id: string, kind: string | undefined) => {
    const used = kind === undefined ? undefined : uses.get(kind);
    if (kind === undefined || used === undefined) return;
    assigned[id] = kind;
    uses.set(kind, used + 1);
  };
  const rarest = () => {
    const fewest = Math.min(...uses.values());
    return kinds.find((kind) => uses.get(kind) === fewest);
  };

  const ordered = agents.toSorted(compareAgents);
  for (const { id } of ordered) give(id, previous[id]);
  for (const { id } of ordered) if (!(id in assigned)) give(id, rarest());
  return assigned;
}
