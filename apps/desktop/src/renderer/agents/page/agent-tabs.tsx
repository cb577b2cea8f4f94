import type { ReactNode } from "react";
import type { AgentRecord } from "../../../shared/agents.ts";
import { BROWSER_TOOL } from "../../agent-parts/tools/tool-table.ts";
import { BrowserTab } from "../browser/browser-tab.tsx";
import { AgentConfigTab } from "../config/agent-config-tab.tsx";
import { MemoryTab } from "../memory/memory-tab.tsx";
import { SkillsTab } from "../skills/skills-tab.tsx";
import { WorkTab } from "../work/work-tab.tsx";
import { ChannelsTab } from "./channels-tab.tsx";
import { OverviewTab } from "./overview-tab.tsx";

/** What the agent's page knows, for its tabs to take from. */
interface TabContext {
  readonly agent: AgentRecord;
  /** The HQ lets its agents work on their own and write to each other. */
  readonly messagingSupported: boolean;
  /** The address asks for the editor of the daily limit. */
  readonly editLimit: boolean;
  readonly openTab: (key: string) => void;
  readonly onBrowserToolEnabled: () => void;
}

interface AgentTab {
  readonly key: string;
  readonly label: string;
  /** A tab without this is always shown. */
  readonly isShown?: (context: TabContext) => boolean;
  /** Mounted only while the tab is the active one, and anew for another agent. */
  readonly draw: (context: TabContext) => ReactNode;
}

/** In the order of the row. */
export const AGENT_TABS: readonly AgentTab[] = [
  { key: "overview", label: "Overview", draw: (context) => <OverviewTab {...context} /> },
  {
    key: "work",
    label: "Work",
    isShown: ({ messagingSupported }) => messagingSupported,
    draw: (context) => <WorkTab {...context} />,
  },
  {
    key: "configuration",
    label: "Configuration",
    draw: (context) => <AgentConfigTab {...context} />,
  },
  { key: "channels", label: "Channels", draw: ({ agent }) => <ChannelsTab agentId={agent.id} /> },
  { key: "skills", label: "Skills", draw: ({ agent }) => <SkillsTab agentId={agent.id} /> },
  { key: "memory", label: "Memory", draw: ({ agent }) => <MemoryTab agentId={agent.id} /> },
  {
    key: "browser",
    label: "Browser",
    isShown: ({ agent }) => agent.config?.tools?.includes(BROWSER_TOOL) ?? false,
    draw: ({ agent }) => <BrowserTab agentId={agent.id} />,
  },
];
