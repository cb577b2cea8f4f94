import type { BrowserProfile } from "../../shared/hq.ts";
import { api } from "../lib/api.ts";
import { createHqStore } from "../lib/hq-store.ts";
import { holdShownAgent, type ShownAgent } from "./shown-agent.ts";

interface Held {
  /** As the HQ lists them: also those that are being deleted. */
  readonly profiles: readonly BrowserProfile[];
  /** Their rows go at once. */
  readonly leaving: readonly string[];
}

interface AgentProfilesStore extends ShownAgent, Held {
  remove(agentId: string, name: string): Promise<void>;
}

/** The saved browser profiles of one agent. */
export const useAgentProfilesStore = createHqStore<AgentProfilesStore>((set, get) => {
  const { start, isShown, remove } = holdShownAgent<Held>(set, get, {
    nothing: { profiles: [], leaving: [] },
    read: async (agentId) => ({ profiles: await api.browserProfilesList(agentId) }),
  });
  return {
    ...start,
    async remove(agentId, name) {
      set({ leaving: [...get().leaving, name] });
      const others = () => get().profiles.filter((profile) => profile.name !== name);
      await remove(
        agentId,
        () => api.browserProfilesDelete(agentId, name),
        async () =>
          (await api.browserProfilesList(agentId)).every((profile) => profile.name !== name),
        () => ({ profiles: others() }),
      ).finally(() => {
        if (isShown(agentId)) set({ leaving: get().leaving.filter((one) => one !== name) });
      });
    },
  };
});
