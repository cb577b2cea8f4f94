import type { MobileEffort } from "./conversations.ts";
import {
  anyRecord,
  flag,
  ifGiven,
  list,
  number,
  optional,
  orElse,
  orNull,
  type Read,
  record,
  text,
  wholeList,
  word,
} from "./reader.ts";

const names = ifGiven(wholeList(text));

/**
 * An HQ leaves out what was never set. Changed and written back, so an odd value isn't taken for one
 * that was never set.
 */
export type AgentConfig = Read<typeof agentConfig>;
const agentConfig = record({
  workspace: ifGiven(orNull(text)),
  model: ifGiven(text),
  fallbackModels: names,
  systemPrompt: ifGiven(text),
  tools: names,
  mcpServers: names,
  /** Null: every loaded plugin. */
  plugins: ifGiven(orNull(wholeList(text))),
  /** Null: every provider. */
  providers: ifGiven(orNull(wholeList(text))),
  swarm: ifGiven(anyRecord),
  subagents: ifGiven(record({ enabled: ifGiven(flag) })),
  messaging: ifGiven(record({ send: ifGiven(flag), receive: ifGiven(flag) })),
});

export type AgentRecord = Read<typeof agent>;
export const agent = record({
  id: text,
  name: text,
  status: orElse(word<"active" | "registered" | "disabled">(), "registered"),
  registeredAt: orElse(text, ""),
  effortLevels: orElse(list(word<MobileEffort>()), []),
  /** An HQ may list an agent without it. */
  config: optional(agentConfig),
});

export type ConfiguredAgent = Required<AgentRecord>;

export interface AgentCreateRequest {
  readonly name: string;
  readonly model: string;
  readonly fallbackModels?: readonly string[];
  readonly systemPrompt: string;
  readonly tools: readonly string[];
  readonly workspace?: string;
}

export type AgentPatch = AgentConfig & { readonly name?: string };

export type SkillRecord = Read<typeof skill>;
export const skill = record({
  name: text,
  description: orElse(text, ""),
  source: orElse(text, ""),
  editable: orElse(flag, false),
  content: ifGiven(text),
});

export type SkillsConfig = Read<typeof skillsConfig>;
export const skillsConfig = record({ paths: names });

export type SkillLesson = Read<typeof lesson>;
const lesson = record({
  id: text,
  text,
  helpful: orElse(number, 0),
  harmful: orElse(number, 0),
});

export type LessonBook = Read<typeof lessonBook>;
export const lessonBook = record({ bullets: list(lesson, "id") });

export type MemoryEntry = Read<typeof memory>;
export const memory = record({
  name: text,
  description: orElse(text, ""),
  type: orElse(text, ""),
  source: orElse(text, ""),
  updatedAt: orElse(text, ""),
  content: ifGiven(text),
});

export type MemoryInput = Pick<Required<MemoryEntry>, "description" | "type" | "content">;

export type MemoryConfig = Read<typeof memoryConfig>;
export const memoryConfig = record({ enabled: flag, sweep: word<"auto" | "on" | "off">() });
