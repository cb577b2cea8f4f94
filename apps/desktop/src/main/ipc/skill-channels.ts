import { bridge } from "../../shared/bridge-contract.ts";
import type { ActiveHq } from "../hq-connection/active-hq/active-hq.ts";
import type { ChannelRegistry } from "./channel-registry.ts";

/** What an agent can do and what it remembers. */
export function registerSkillChannels(channels: ChannelRegistry, hq: ActiveHq["client"]): void {
  channels.handle(bridge.skillsList, async (agentId) => (await hq()).skills(agentId));
  channels.handle(bridge.skillsGet, async (agentId, name) => (await hq()).skill(agentId, name));
  channels.handle(bridge.skillsCreate, async (agentId, name, description, content) =>
    (await hq()).createSkill(agentId, name, description, content),
  );
  channels.handle(bridge.skillsUpdateContent, async (agentId, name, content) => {
    await (await hq()).updateSkillContent(agentId, name, content);
  });
  channels.handle(bridge.skillsInstall, async (agentId, source, name) =>
    (await hq()).installSkill(agentId, source, name),
  );
  channels.handle(bridge.skillsRemove, async (agentId, name) => {
    await (await hq()).removeSkill(agentId, name);
  });
  channels.handle(bridge.skillsGetConfig, async (agentId) => (await hq()).skillsConfig(agentId));
  channels.handle(bridge.skillsUpdateConfig, async (agentId, config) =>
    (await hq()).updateSkillsConfig(agentId, config),
  );
  // Lessons are an extra: a skill is shown without them rather than not at all.
  channels.handle(bridge.skillsLessons, (agentId, name) =>
    hq()
      .then((client) => client.lessons(agentId, name))
      .catch(() => null),
  );
  channels.handle(bridge.skillsRetireLesson, async (agentId, name, lessonId) =>
    (await hq()).retireLesson(agentId, name, lessonId),
  );

  channels.handle(bridge.memoryList, async (agentId) => (await hq()).memories(agentId));
  channels.handle(bridge.memoryGet, async (agentId, name) => (await hq()).memory(agentId, name));
  channels.handle(bridge.memoryPut, async (agentId, name, input) => {
    await (await hq()).putMemory(agentId, name, input);
  });
  channels.handle(bridge.memoryRemove, async (agentId, name) => {
    await (await hq()).removeMemory(agentId, name);
  });
  channels.handle(bridge.memoryGetConfig, async (agentId) => (await hq()).memoryConfig(agentId));
  channels.handle(bridge.memoryUpdateConfig, async (agentId, patch) =>
    (await hq()).updateMemoryConfig(agentId, patch),
  );
}
