import { useEffect, useState } from "react";
import type { LessonBook, SkillRecord } from "../../../shared/agents.ts";
import { api } from "../../lib/bridge.ts";
import { ipcErrorMessage } from "../../lib/ipc-error.ts";

interface ContentRead {
  readonly content?: string;
  readonly error?: string;
}

/** An HQ may list a skill without its instructions. Then they are read once its card is open. */
export function useSkillContent(agentId: string, skill: SkillRecord, isOpen: boolean) {
  const { name, source } = skill;
  const [read, setRead] = useState<ContentRead | null>(null);
  const isWanted = isOpen && skill.content === undefined && read === null;

  useEffect(() => {
    if (!isWanted) return;
    let isCurrent = true;
    readContent(agentId, name, source).then((answer) => isCurrent && setRead(answer));
    return () => {
      isCurrent = false;
    };
  }, [agentId, name, source, isWanted]);

  const forget = () => setRead(null);
  return { content: skill.content ?? read?.content, error: read?.error, forget };
}

async function readContent(agentId: string, name: string, source: string): Promise<ContentRead> {
  try {
    const found = await api().skillsGet(agentId, name);
    // The name alone may lead to another source's skill.
    if (found?.source === source && found.content !== undefined) return { content: found.content };
    return { error: "The HQ did not send the instructions of this skill." };
  } catch (failure) {
    return { error: ipcErrorMessage(failure) };
  }
}

/** The lessons behind a learned skill: null when it has none, undefined until that is known. */
export function useLessons(agentId: string, { name, source }: SkillRecord, isOpen: boolean) {
  const isLearned = source === "agent";
  const [book, setBook] = useState<LessonBook | null>();

  useEffect(() => {
    if (!isOpen || !isLearned) return;
    let isCurrent = true;
    api()
      .skillsLessons(agentId, name)
      .catch(() => null)
      .then((answer) => isCurrent && setBook(answer));
    return () => {
      isCurrent = false;
    };
  }, [agentId, name, isLearned, isOpen]);

  return [isLearned ? book : null, setBook] as const;
}
