import type { MobileEffort } from "./conversations.ts";

/** An HQ leaves out what was never set. */
export interface AgentConfig {
  readonly workspace?: string | null;
  readonly model?: string;
  readonly fallbackModels?: readonly string[];
  readonly systemPrompt?: string;
  readonly tools?: readonly string[];
  readonly mcpServers?: readonly string[];
  /** Null: every loaded plugin. */
  readonly plugins?: readonly string[] | null;
  /** Null: every provider. */
  readonly providers?: readonly string[] | null;
  readonly swarm?: Readonly<Record<string, unknown>>;
  readonly subagents?: { readonly enabled?: boolean };
  readonly messaging?: { readonly send?: boolean; readonly receive?: boolean };
}

export interface AgentRecord {
  readonly id: string;
  readonly name: string;
  readonly status: "active" | "registered" | "disabled";
  readonly registeredAt: string;
  readonly effortLevels: readonly MobileEffort[];
  /** An HQ may list an agent without it. */
  readonly config?: AgentConfig;
}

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

export interface SkillRecord {
  readonly name: string;
  readonly description: string;
  readonly source: string;
  readonly editable: boolean;
  readonly content?: string;
}

export interface SkillLesson {
  readonly id: string;
  readonly text: string;
  readonly helpful: number;
  readonly harmful: number;
}

export interface LessonBook {
  readonly bullets: readonly SkillLesson[];
}

export interface SkillsConfig {
  readonly paths?: readonly string[];
}

export interface MemoryEntry {
  readonly name: string;
  readonly description: string;
  readonly type: string;
  readonly source: string;
  readonly updatedAt: string;
  readonly content?: string;
}

export interface MemoryInput {
  readonly description: string;
  readonly type: string;
  readonly content: string;
}

export interface MemoryConfig {
  readonly enabled: boolean;
  readonly sweep: "auto" | "on" | "off";
}
