/** Search parameters are checked whenever a route is entered: what doesn't fit is dropped. */

export interface ChatRouteSearch {
  readonly agentId: string;
  readonly conversationId?: string;
  readonly origin?: "gateway";
}

export interface AgentDetailSearch {
  readonly tab?: string;
  /** With the tab "work": opens the editor of the daily limit. */
  readonly edit?: "limit";
  /** The agent was just created with the browser tool: look for a browser once. */
  readonly newBrowserTool?: true;
}

type Search = Readonly<Record<string, unknown>>;

export function checkChatSearch({ agentId, conversationId, origin }: Search): ChatRouteSearch {
  return {
    agentId: typeof agentId === "string" ? agentId : "",
    ...(typeof conversationId === "string" && conversationId ? { conversationId } : {}),
    ...(origin === "gateway" ? { origin } : {}),
  };
}

export function checkAgentDetailSearch({ tab, edit, newBrowserTool }: Search): AgentDetailSearch {
  return {
    ...(typeof tab === "string" ? { tab } : {}),
    ...(edit === "limit" ? { edit } : {}),
    ...(newBrowserTool === true ? { newBrowserTool } : {}),
  };
}
