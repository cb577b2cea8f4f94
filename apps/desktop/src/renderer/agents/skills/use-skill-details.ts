import { useCallback } from "react";
import type { SkillRecord } from "../../../shared/agents.ts";
import { useRead } from "../../asking/use-read.ts";
import { useAgentSkillsStore } from "../../hq-state/agent-skills-store.ts";
import { api } from "../../lib/api.ts";

/** An HQ may list a skill without its instructions. Then they are read by themselves. */
export function useSkillContent(agentId: string, { name, source, content }: SkillRecord) {
  const isListed = content !== undefined;
  const read = useCallback(async () => {
    if (isListed) return undefined;
    const found = await api.skillsGet(agentId, name);
    // Removed meanwhile, it goes from the list too.
    if (!found) useAgentSkillsStore.getState().load(agentId);
    // The name alone may lead to another source's skill.
    if (found?.source === source && found.content !== undefined) return found.content;
    throw new Error("The HQ did not send this skill's instructions.");
  }, [agentId, name, source, isListed]);
  const { value, ...reading } = useRead(read);
  return { ...reading, content: content ?? value };
}

/** The lessons behind a learned skill: null when it has none, undefined until that is known. */
export function useLessons(agentId: string, { name, source }: SkillRecord) {
  const isLearned = source === "agent";
  const read = useCallback(
    async () => (isLearned ? api.skillsLessons(agentId, name).catch(() => null) : null),
    [agentId, name, isLearned],
  );
  const { value, put } = useRead(read);
  return [isLearned ? value : null, put] as const;
}
