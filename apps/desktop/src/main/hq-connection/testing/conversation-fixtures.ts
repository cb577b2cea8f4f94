import type { HqConversationSummary } from "../../../shared/conversations.ts";

/** A conversation as the HQ lists it, idle and untouched unless said otherwise. */
export const summary = (changes: Partial<HqConversationSummary> = {}): HqConversationSummary => ({
  id: "00000000-0000-4000-8000-000000000001",
  agentId: "ada",
  agentName: "Ada",
  title: "Tea",
  revision: 1,
  status: "idle",
  activeTurnId: null,
  lastSeq: 0,
  lastMessagePreview: null,
  createdAt: "2026-03-04T05:06:07Z",
  updatedAt: "2026-03-04T05:06:07Z",
  pendingCount: 0,
  pendingScheduling: "running",
  queueRevision: 0,
  ...changes,
});
