import type {
  AgentConfig,
  AgentRecord,
  LessonBook,
  MemoryConfig,
  MemoryEntry,
  SkillLesson,
  SkillRecord,
  SkillsConfig,
} from "../../../../shared/agents.ts";
import {
  anyRecord,
  flag,
  ifGiven,
  list,
  number,
  optional,
  orElse,
  orNull,
  record,
  text,
  wholeList,
} from "../../../lib/reader.ts";

const names = ifGiven(wholeList(text));

type Part<Key extends keyof AgentConfig> = NonNullable<AgentConfig[Key]>;

/** Changed and written back, so an odd value isn't taken for one that was never set. */
const agentConfig = record<AgentConfig>({
  workspace: ifGiven(orNull(text)),
  model: ifGiven(text),
  fallbackModels: names,
  systemPrompt: ifGiven(text),
  tools: names,
  mcpServers: names,
  plugins: ifGiven(orNull(wholeList(text))),
  providers: ifGiven(orNull(wholeList(text))),
  swarm: ifGiven(anyRecord),
  subagents: ifGiven(record<Part<"subagents">>({ enabled: ifGiven(flag) })),
  messaging: ifGiven(record<Part<"messaging">>({ send: ifGiven(flag), receive: ifGiven(flag) })),
});

export const agent = record<AgentRecord>({
  id: text,
  name: text,
  status: orElse(text, "registered"),
  registeredAt: orElse(text, ""),
  effortLevels: orElse(list(text), []),
  config: optional(agentConfig),
});

export const skill = record<SkillRecord>({
  name: text,
  description: orElse(text, ""),
  source: orElse(text, ""),
  editable: orElse(flag, false),
  content: ifGiven(text),
});

export const skillsConfig = record<SkillsConfig>({ paths: names });

export const lessonBook = record<LessonBook>({
  bullets: list(
    record<SkillLesson>({
      id: text,
      text,
      helpful: orElse(number, 0),
      harmful: orElse(number, 0),
    }),
    "id",
  ),
});

export const memory = record<MemoryEntry>({
  name: text,
  description: orElse(text, ""),
  type: orElse(text, ""),
  source: orElse(text, ""),
  updatedAt: orElse(text, ""),
  content: ifGiven(text),
});

export const memoryConfig = record<MemoryConfig>({ enabled: flag, sweep: text });
