import type { Scenario } from "../../agent/scenarios/scenario.ts";
import type { Area, HqCore } from "../area.ts";
import { createInstaller, type Found, NOTHING_FOUND } from "./installer.ts";
import { openProfiles } from "./profiles.ts";

export function managedBrowserArea(core: HqCore): Area {
  const { agents, browsers } = core;
  const installer = createInstaller(core);
  const profiles = openProfiles(core);

  const pretending = (command: string, about: string, found: Found, say: string): Scenario => {
    const act = () => {
      installer.pretend(found);
      return [{ say }];
    };
    return { command, about, steps: [{ act }] };
  };

  const giveProfiles = (agentId: string) => {
    const tools = agents.get(agentId).config.tools ?? [];
    if (!tools.includes("browser")) agents.update(agentId, { tools: [...tools, "browser"] });
    profiles.addExamples(agentId);
  };

  return {
    routes: {
      "GET /browser/status": () => ({ ...installer.status(), liveSessions: browsers.all().length }),
      "POST /browser/install": () => ({ install: installer.begin() }),
      "GET /agents/:id/browser/profiles": ({ params: [id] }) => ({
        profiles: profiles.list(agents.get(id).id),
      }),
      "DELETE /agents/:id/browser/profiles/:name": ({ params: [id, name] }) =>
        profiles.remove(id, name),
    },
    scenarios: [
      pretending(
        "/no-browser",
        "the managed browser is gone",
        NOTHING_FOUND,
        "The managed browser is gone. It can be downloaded again.",
      ),
      pretending(
        "/broken-browser",
        "a browser that doesn't start, and a download that fails once",
        { managedBuildId: null, brokenChrome: true, nextDownloadFails: true },
        "The only browser here no longer starts, and the next download will be interrupted.",
      ),
      {
        command: "/profiles",
        about: "saved browser profiles for this agent",
        steps: [
          {
            act: ({ agentId }) => {
              giveProfiles(agentId);
              return [{ say: "I have two browser profiles now. My page shows them." }];
            },
          },
        ],
      },
    ],
    furnish: ([mira]) => giveProfiles(mira.id),
    forgetConversation: browsers.close,
    forgetAgent(id) {
      browsers.closeAllOf(id);
      profiles.forgetAgent(id);
    },
    close: installer.close,
  };
}
