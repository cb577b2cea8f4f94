import { seedFor } from "../lib/random.ts";
import { OFFICE_KINDS } from "./art/sheets.ts";

/** An agent's look follows from its id alone: it is the same on every computer, whoever comes and goes. */
export const kindOf = (agentId: string): string =>
  OFFICE_KINDS[seedFor([agentId], 0) % OFFICE_KINDS.length] ?? "";
