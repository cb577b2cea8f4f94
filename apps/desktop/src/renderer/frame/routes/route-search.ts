/**
 * Search parameters are checked whenever a route is entered, and what doesn't fit is dropped. A
 * dropped one is named with `undefined`: the router keeps the parameters that a check leaves out.
 */

export interface ChatRouteSearch {
  readonly agentId: string;
  readonly conversationId?: string | undefined;
  readonly origin?: "gateway" | undefined;
}

export interface AgentDetailSearch {
  readonly tab?: string | undefined;
  /** With the tab "work": opens the editor of the daily limit. */
  readonly edit?: "limit" | undefined;
  /** The agent was just created with the browser tool: look for a browser once. */
  readonly newBrowserTool?: true | undefined;
}

type Search = Readonly<Record<string, unknown>>;

export const checkChatSearch = ({ agentId, conversationId, origin }: Search): ChatRouteSearch => ({
  agentId: text(agentId) ?? "",
  conversationId: text(conversationId) || undefined,
  origin: origin === "gateway" ? origin : undefined,
});

export const checkAgentDetailSearch = ({
  tab,
  edit,
  newBrowserTool,
}: Search): AgentDetailSearch => ({
  tab: text(tab),
  edit: edit === "limit" ? edit : undefined,
  newBrowserTool: newBrowserTool === true ? newBrowserTool : undefined,
});

const text = (value: unknown): string | undefined =>
  typeof value === "string" ? value : undefined;
