/*
 * Keeps what agents remember in one store and each agent's memory setting in another. Writes by
 * the user's route, the scenario and the furnishing all go through keep, which stamps the source
 * and the time; reads and removals build the same key of agent and name. The scenario asks for the
 * setting first and then either plays the learning steps or says that memory is off.
 */
import type { MemoryConfig, MemoryEntry, MemoryInput } from "@orvanta/desktop/shared/agents.ts";
import type { Step } from "../../agent/steps.ts";
import { found, invalid } from "../../failure.ts";
import { oneOf } from "../../routes/fields.ts";
import { openRecords } from "../../store/records.ts";
import type { Area, HqCore } from "../area.ts";
import { entryName } from "../entry-name.ts";
import { CREW_MEMORIES, DATE_FORMAT, type Example, OLD_ADDRESS, TONE } from "./examples.ts";

/**
 * The agent's id lies beside the memory because listing an agent's memories and removing them
 * filter by it, without taking keys apart.
 */
type Stored = { readonly agentId: string; readonly memory: MemoryEntry };

const TYPES = ["user", "feedback", "project", "reference"];

export function openMemory({ database, agents }: HqCore): Area {
  const records = openRecords<Stored>(database, "memory");
  const configs = openRecords<MemoryConfig>(database, "memory-config");
  // An agent "a1" and a memory "tone" make the key "a1/tone", so a name needs to be unique only
  // within its agent.
  const keyOf = (agentId: string, name: string) => `${agents.get(agentId).id}/${name}`;
  // An agent with no stored setting has memory on and sweep "auto". Reading this default doesn't
  // write it.
  const configOf = (agentId: string): MemoryConfig =>
    configs.get(agents.get(agentId).id) ?? { enabled: true, sweep: "auto" };

  function get(agentId: string, name: string): MemoryEntry {
    const stored = found(records.get(keyOf(agentId, name)), "The memory");
    return stored.memory;
  }

  // A second write under the same name replaces the first, with a new time and source. So a memory
  // that the agent saved counts as the user's once the user has written it.
  function keep(agentId: string, entry: MemoryInput & { name: string }, source: string) {
    const memory = { ...entry, source, updatedAt: new Date().toISOString() };
    return records.put(keyOf(agentId, entryName(entry.name)), { agentId, memory }).memory;
  }

  const remember = (entry: Example): Step => ({
    act({ agentId }) {
      const { name, description } = entry;
      // This look-up has to come before keep, or a new memory would also be reported as "updated".
      const action = records.get(keyOf(agentId, name)) ? "updated" : "created";
      keep(agentId, entry, "agent");
      return [{ event: { type: "memory_saved", action, name, description } }];
    },
  });
  const forget = (name: string): Step => ({
    act({ agentId }) {
      records.remove(keyOf(agentId, name));
      return [{ event: { type: "memory_forgotten", name } }];
    },
  });
  // The order shows each kind of event: TONE is saved twice, first with another description, so
  // the second save reads "updated", and the old address is saved only to be forgotten. A first
  // run leaves two memories, "date-format" and "tone".
  const learning: readonly Step[] = [
    remember(DATE_FORMAT),
    remember(OLD_ADDRESS),
    remember({ ...TONE, description: "Answers are thorough" }),
    remember(TONE),
    forget("old-address"),
    { say: "I will remember that.\n\n" },
  ];

  return {
    routes: {
      "GET /agents/:id/memory": ({ params: [id] }) => {
        const agent = agents.get(id);
        // The list leaves out the content, which comes with the route for a single memory.
        return records
          .all()
          .filter(({ agentId }) => agentId === agent.id)
          .map(({ memory: { content, ...listed } }) => listed);
      },
      "GET /agents/:id/memory/config": ({ params: [id] }) => configOf(id),
      "PATCH /agents/:id/memory/config": ({ params: [id], body }) => {
        // The body is laid over the current setting, so a patch with only "enabled" keeps the
        // sweep. The merged values are checked, and just these two fields are stored.
        const wanted: Record<string, unknown> = { ...configOf(id), ...body };
        const { enabled } = wanted;
        if (typeof enabled !== "boolean") throw invalid('"enabled" must be true or false.');
        return configs.put(id, { enabled, sweep: oneOf(wanted, "sweep", ["auto", "on", "off"]) });
      },
      "GET /agents/:id/memory/:name": ({ params: [id, name] }) => get(id, name),
      "PUT /agents/:id/memory/:name": ({ params: [id, name], body }) => {
        const { description, content } = body;
        if (typeof description !== "string" || typeof content !== "string") {
          throw invalid('"description" and "content" must be texts.');
        }
        // The name comes from the path, and the type must be one of TYPES.
        return keep(id, { name, description, content, type: oneOf(body, "type", TYPES) }, "user");
      },
      "DELETE /agents/:id/memory/:name": ({ params: [id, name] }) =>
        records.remove(keyOf(id, get(id, name).name)),
    },
    scenarios: [
      {
        command: "/memory",
        about: "memories saved and forgotten, and older turns summarised",
        steps: [
          {
            // The setting is read when the step acts, not when the scenario is built, so a change
            // counts from the next "/memory" on. The steps returned here are played before the
            // ones below.
            act: ({ agentId }) =>
              configOf(agentId).enabled
                ? learning
                : [{ say: "My automatic memory is off, so I won't remember anything.\n\n" }],
          },
          { event: { type: "context_compacted", overflow: false } },
          { say: "I've summarised the beginning of this chat.\n\n" },
          { event: { type: "context_compacted", overflow: true } },
          { say: "And again, because there was no room left." },
        ],
      },
    ],
    // Crew members without a list get no memories, and the samples count as saved by the agent.
    furnish(crew) {
      for (const { id, name } of crew) {
        for (const entry of CREW_MEMORIES[name] ?? []) keep(id, entry, "agent");
      }
    },
    // Both stores hold data of the agent: memories are found by the stored id, the setting by its
    // key. Leaving one out would keep data of an agent that is gone.
    forgetAgent(id) {
      records.removeWhere(({ agentId }) => agentId === id);
      configs.remove(id);
    },
  };
}
