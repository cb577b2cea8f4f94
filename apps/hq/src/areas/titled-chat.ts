import { randomUUID } from "node:crypto";
import type { HqCore } from "./area.ts";

/** A new chat for work that an agent begins by itself; gives its id. */
export function openTitledChat({ conversations }: HqCore, agentId: string, title: string): string {
  const { id, revision } = conversations.create(agentId, randomUUID());
  conversations.patch(id, revision, { title });
  return id;
}
