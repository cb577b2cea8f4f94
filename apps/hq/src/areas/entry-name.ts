import { invalid } from "../failure.ts";
import { addressableName } from "../routes/fields.ts";

/** The name of a memory or a skill. Their settings live at the path that "config" would have. */
export function entryName(name: string): string {
  if (name !== "config") return addressableName(name);
  throw invalid(`"config" can't be used as a name.`);
}
