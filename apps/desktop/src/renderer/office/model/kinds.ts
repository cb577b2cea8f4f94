import { compareText } from "../../../shared/compare.ts";
import { OFFICE_KINDS } from "../art/sheets.ts";
import { seedFor } from "../room/random.ts";
import type { OfficeAgent } from "./model.ts";

/** The order of characters and desks. */
export const compareAgents = (a: OfficeAgent, b: OfficeAgent): number =>
  compareText(a.registeredAt, b.registeredAt) || compareText(a.id, b.id);

/** An agent's look follows from its id alone: it is the same on every computer, whoever comes and goes. */
export const kindOf = (agentId: string): string =>
  OFFICE_KINDS[seedFor([agentId], 0) % OFFICE_KINDS.length] ?? "";
