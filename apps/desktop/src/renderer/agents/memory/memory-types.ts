import type { MemoryEntry } from "../../../shared/agents.ts";

const TYPES = [
  { value: "user", label: "User" },
  { value: "feedback", label: "Feedback" },
  { value: "project", label: "Project" },
  { value: "reference", label: "Reference" },
];

/** Also those that a newer HQ has given to some of the memories. */
export function memoryTypes(memories: readonly Pick<MemoryEntry, "type">[]) {
  const known = new Set(TYPES.map(({ value }) => value));
  const further = new Set(memories.map(({ type }) => type)).difference(known);
  return [...TYPES, ...[...further].map((type) => ({ value: type, label: type }))];
}
