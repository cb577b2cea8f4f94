const ALIASES = new Map([
  ["read_file", "read"],
  ["write_file", "write"],
  ["list_directory", "ls"],
  ["execute_command", "bash"],
  ["TodoWrite", "todowrite"],
]);

/** Of the tools whose own names don't say it. */
const TOOL_LABELS = new Map([
  ["ls", "List Directory"],
  ["todowrite", "To-Do List"],
  ["browser_open", "Open Browser"],
  ["browser_navigate", "Navigate"],
  ["browser_snapshot", "Page Snapshot"],
  ["browser_act", "Page Action"],
  ["browser_screenshot", "Screenshot"],
  ["browser_tabs", "Tabs"],
  ["browser_close", "Close Browser"],
]);

/** One name for each tool, whichever HQ release named it. */
export const normalizeTool = (name: string): string => ALIASES.get(name) ?? name;

export const isTodoWrite = (name: string): boolean =>
  ["task", "todowrite"].includes(normalizeTool(name));

export function toolLabel(name: string): string {
  const tool = normalizeTool(name);
  const words = tool.split("__").at(-1)?.split("_").filter(Boolean) ?? [];
  return TOOL_LABELS.get(tool) ?? (words.map(capitalize).join(" ") || name);
}

/** The connector in front of a tool's name: "Github" for "github__create_issue". */
export function toolNamespace(name: string): string {
  const [namespace = "", ...tool] = name.split("__");
  return tool.length > 0 ? capitalize(namespace) : "";
}

const capitalize = (word: string): string => word.slice(0, 1).toUpperCase() + word.slice(1);
