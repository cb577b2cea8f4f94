import type { AgentRecord } from "@orvanta/desktop/shared/agents.ts";
import type { HqCapability } from "@orvanta/desktop/shared/capabilities.ts";
import type { NeedsYouItem } from "@orvanta/desktop/shared/work.ts";
import type { Runner } from "../agent/runner.ts";
import type { Scenario } from "../agent/scenarios/scenario.ts";
import type { Scene } from "../agent/steps.ts";
import type { StartRun } from "../agent/unasked-runs.ts";
import type { BrowserSessions } from "../browser/browser-sessions.ts";
import type { ConversationLog } from "../chat/conversation-log.ts";
import type { Conversations } from "../chat/conversations.ts";
import type { EventStream } from "../http/event-stream.ts";
import type { Routes } from "../http/routes.ts";
import type { LaunchOptions } from "../process/launch-options.ts";
import type { AgentStore } from "../store/agent-store.ts";
import type { ConversationStore } from "../store/conversation-store.ts";
import type { CredentialStore } from "../store/credential-store.ts";
import type { Database } from "../store/database.ts";
import type { SettingsStore } from "../store/settings-store.ts";
import type { Trials } from "../trials/trial-file.ts";

/** Something that the HQ does beside the chat, with all that belongs to it. */
export interface Area {
  readonly routes?: Routes;
  readonly capabilities?: readonly HqCapability[];
  /** Chat commands for what the application itself can't bring about. */
  readonly scenarios?: readonly Scenario[];
  /** What waits for the user here, worked out from what is stored. */
  needsYou?(): readonly Need[];
  /** Its share of "/crewlet": gives the five new agents something to show. */
  furnish?(crew: Crew): void;
  /** Refuses while it has work planned in this conversation. */
  beforeArchive?(conversationId: string): void;
  forgetAgent?(agentId: string): void;
  forgetConversation?(conversationId: string): void;
  close?(): void;
}

/** Something that needs the user. Who asks gets it with the name that its agent has by then. */
export type Need = Omit<NeedsYouItem, "agentName">;

/** An agent in one of its chats. */
export type Place = Pick<Scene, "agentId" | "conversationId">;

export type Crew = readonly [AgentRecord, AgentRecord, AgentRecord, AgentRecord, AgentRecord];

/** What the areas are built on. */
export interface HqCore {
  readonly options: LaunchOptions;
  /** What the relay and the control plane know this HQ by, once it belongs to an account. */
  readonly relayToken: string | undefined;
  readonly database: Database;
  readonly events: EventStream;
  readonly agents: AgentStore;
  readonly credentials: CredentialStore;
  readonly settings: SettingsStore;
  readonly store: ConversationStore;
  readonly log: ConversationLog;
  readonly conversations: Conversations;
  readonly runner: Runner;
  readonly browsers: BrowserSessions;
  readonly startRun: StartRun;
  readonly trials: Trials;
  /** Where the management routes answer, once they do. */
  readonly address: () => string;
}
