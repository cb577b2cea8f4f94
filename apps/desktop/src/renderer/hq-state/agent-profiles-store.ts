import type { BrowserProfile } from "../../shared/hq.ts";
import { api } from "../lib/api.ts";
import { createHqStoreWith } from "../lib/hq-store.ts";
import { holdShownAgent, NOBODY } from "./shown-agent.ts";

const NOTHING = {
  /** As the HQ lists them: also those that are being deleted. */
  profiles: [] as readonly BrowserProfile[],
  /** Their rows go at once. */
  leaving: [] as readonly string[],
};

/** The saved browser profiles of one agent. */
export const useAgentProfilesStore = createHqStoreWith({ ...NOBODY, ...NOTHING }, (set, get) => {
  const { common, isShown, remove } = holdShownAgent(set, get, NOTHING, async (agentId) => ({
    profiles: await api.browserProfilesList(agentId),
  }));
  return {
    ...common,
    async remove(agentId: string, name: string): Promise<void> {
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
