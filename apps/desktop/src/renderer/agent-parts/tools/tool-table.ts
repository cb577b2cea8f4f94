/** The tools that can be given to an agent. It may hold others too, which the HQ alone knows. */

export interface ToolGroup {
  readonly name: string;
  readonly description?: string;
  readonly tools: readonly string[];
}

export const BROWSER_TOOL = "browser";
export const SHELL_TOOL = "bash";

const TABLE: readonly {
  name: string;
  description: string;
  tools: Readonly<Record<string, readonly [label: string, description: string]>>;
}[] = [
  {
    name: "Read & Search",
    description: "Browse and search the project",
    tools: {
      read: ["Read", "Read files from the project"],
      ls: ["List Directory", "See what files and folders exist"],
      find: ["Find", "Find files by name or pattern"],
      grep: ["Grep", "Search for text inside files"],
    },
  },
  {
    name: "Modify Files",
    description: "Create and change files",
    tools: {
      write: ["Write", "Create new files in the project"],
      edit: ["Edit", "Make changes to existing files"],
    },
  },
  {
    name: "Shell",
    description: "Run terminal commands",
    tools: { [SHELL_TOOL]: ["Bash", "Run terminal commands on the system"] },
  },
  {
    name: "Web",
    description: "Search the internet and fetch pages",
    tools: {
      web_search: ["Web Search", "Search the internet for information"],
      web_fetch: ["Web Fetch", "Download content from web pages"],
      [BROWSER_TOOL]: ["Browser", "Browse and interact with websites in a real browser"],
    },
  },
  {
    name: "Skills",
    description: "Create, install, and manage reusable agent skills",
    tools: {
      create_skill: [
        "Create Skill",
        "Create reusable skills the agent remembers across conversations",
      ],
      install_skill: [
        "Install Skill",
        "Let the agent install new skills from a git repo, URL, or local path",
      ],
      remove_skill: [
        "Remove Skill",
        "Let the agent uninstall skills it previously installed or created",
      ],
    },
  },
  {
    name: "Manage Connectors / MCP Servers",
    description: "Let agents connect to, list, and remove external tool servers",
    tools: {
      mcp: ["MCP", "Connect to external MCP servers for additional tools"],
      mcp_add_server: ["Add Connector", "Let the agent connect to new external tool servers"],
      mcp_list_servers: [
        "List Connectors",
        "Let the agent see which external tool servers are available",
      ],
      mcp_remove_server: ["Remove Connector", "Let the agent disconnect external tool servers"],
    },
  },
];

const AVAILABLE_TOOLS = new Map(TABLE.flatMap(({ tools }) => Object.entries(tools)));

export const TOOL_GROUPS: readonly ToolGroup[] = TABLE.map((group) => ({
  ...group,
  tools: Object.keys(group.tools),
}));

export const ALL_TOOL_IDS: readonly string[] = [...AVAILABLE_TOOLS.keys()];

export const toolLabel = (id: string): string =>
  AVAILABLE_TOOLS.get(id)?.[0] ??
  id
    .split("_")
    .filter(Boolean)
    .map((word) => word.charAt(0).toUpperCase() + word.slice(1))
    .join(" ");

export const toolDescription = (id: string): string | undefined => AVAILABLE_TOOLS.get(id)?.[1];

/** Whether the list holds all of the wanted tools, some of them or none. */
export function holdsTools(list: readonly string[], wanted: readonly string[]): boolean | "mixed" {
  const held = wanted.filter((id) => list.includes(id)).length;
  return held === wanted.length || (held > 0 && "mixed");
}

/** A group that is wholly there goes; any other comes in whole, at the end. */
export function toggleTools(list: readonly string[], group: readonly string[]): string[] {
  const others = list.filter((id) => !group.includes(id));
  return holdsTools(list, group) === true ? others : [...others, ...group];
}

/** An agent's tools in the table's groups and order, and last those that the table doesn't know. */
export function groupEnabledTools(list: readonly string[]): ToolGroup[] {
  return [
    ...TOOL_GROUPS.map((group) => ({
      ...group,
      tools: group.tools.filter((id) => list.includes(id)),
    })),
    { name: "Other", tools: list.filter((id) => !AVAILABLE_TOOLS.has(id)) },
  ].filter(({ tools }) => tools.length > 0);
}
