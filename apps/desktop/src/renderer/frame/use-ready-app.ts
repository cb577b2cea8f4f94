import { useRouterState } from "@tanstack/react-router";
import { useEffect } from "react";
import { whileSeen } from "../asking/while-seen.ts";
import { initChatListeners } from "../chat-state/chat-listeners.ts";
import { readLists } from "../chat-state/read-lists.ts";
import { forgetDrafts } from "../drafts/drafts.ts";
import { onAgentsChange, useAgentsStore } from "../hq-state/agents-store.ts";
import { useNeedsYouStore } from "../hq-state/needs-you-store.ts";
import { followGatewayStatus } from "../hq-state/use-gateway-status.ts";
import { screenForPath, track } from "../lib/usage.ts";

const READ_AGAIN_MS = 10_000;

/** What runs in the page from the moment when there is an HQ to work with. */
export function useReadyApp(ready: boolean, hqSwitches: number): void {
  const path = useRouterState({ select: ({ location }) => location.pathname });

  // biome-ignore lint/correctness/useExhaustiveDependencies: another HQ has other agents
  useEffect(() => {
    if (!ready) return;
    const loadAgents = () => useAgentsStore.getState().loadAgents();
    initChatListeners();
    // No chat can be started before the lists are read, so they are asked for while the shell is built.
    readLists().then(forgetDraftsOfRemovedAgents);
    // So early, what waits for the user has its row when the sidebar appears, and pushes none down.
    useNeedsYouStore.getState().load();
    const stopEvents = onAgentsChange(loadAgents);
    // An HQ that was too busy to list them tells of nothing that changed, nor need its status change.
    let isHealthy = false;
    const loadMissed = () => {
      const { error, refreshAgents } = useAgentsStore.getState();
      if (isHealthy && error !== null) refreshAgents();
    };
    const stopStatus = followGatewayStatus((status) => {
      isHealthy = status === "healthy";
      loadMissed();
    });
    const stopRetries = whileSeen(loadMissed, READ_AGAIN_MS);
    return () => {
      stopEvents();
      stopStatus();
      stopRetries();
    };
  }, [ready, hqSwitches]);

  useEffect(() => {
    const screen = ready && screenForPath(path);
    if (screen) track("screen_viewed", { screen });
  }, [ready, path]);
}

/** An agent may have been removed while nobody listened. A failed read tells of none. */
function forgetDraftsOfRemovedAgents(): void {
  const listed = useAgentsStore.getState().agents.map(({ id }) => `agent:${id}`);
  if (listed.length === 0) return;
  forgetDrafts((owner) => owner.startsWith("agent:") && !listed.includes(owner));
}
