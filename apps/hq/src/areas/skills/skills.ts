import type { ServerResponse } from "node:http";
import type { SkillRecord, SkillsConfig } from "@orvanta/desktop/shared/agents.ts";
import type { Step } from "../../agent/steps.ts";
import { conflict, found, invalid } from "../../failure.ts";
import { text, texts } from "../../routes/fields.ts";
import { openRecords } from "../../store/records.ts";
import type { Area, HqCore } from "../area.ts";
import { entryName } from "../entry-name.ts";
import type { Plugins } from "../plugins/plugins.ts";
import { CREW_SKILLS, pluginSkill, type Skill, TIDY_DATES } from "./examples.ts";
import { type FoundSkill, skillsAt, skillsInFolder } from "./sources.ts";

type Stored = { readonly agentId: string; readonly skill: Skill };

export function openSkills({ database, agents }: HqCore, plugins: Plugins): Area {
  const records = openRecords<Stored>(database, "skill");
  const configs = openRecords<Required<SkillsConfig>>(database, "skills-config");
  const keyOf = (agentId: string, name: string) => `${agents.get(agentId).id}/${name}`;
  const configOf = (agentId: string) => configs.get(agents.get(agentId).id) ?? { paths: [] };
  const keep = (agentId: string, skill: Skill) =>
    records.put(keyOf(agentId, skill.name), { agentId, skill }).skill;

  /** The agent's own, then those of its extra directories and plugins under names still free. */
  function skillsOf(id: string): Skill[] {
    const own = records.all().flatMap(({ agentId, skill }) => (agentId === id ? [skill] : []));
    const inFolders = configOf(id)
      .paths.flatMap(skillsInFolder)
      .map(({ from, ...found }) => ({ ...found, source: "managed", editable: false }));
    const scope = agents.get(id).config?.plugins;
    const ofPlugins = plugins
      .contributions("skills")
      .filter(({ plugin }) => !scope?.length || scope.includes(plugin))
      .map(pluginSkill);
    return [...own, ...inFolders, ...ofPlugins].filter(
      (skill, at, all) => all.findIndex(({ name }) => name === skill.name) === at,
    );
  }

  const get = (agentId: string, name: string): Skill =>
    found(
      skillsOf(agentId).find((one) => one.name === name),
      "The skill",
    );

  function editable(agentId: string, name: string): Skill {
    const skill = get(agentId, name);
    if (skill.source === "plugin") throw invalid("This skill comes from a plugin.");
    if (!skill.editable) throw invalid("This skill is in an extra directory. Change it there.");
    return skill;
  }

  function add(agentId: string, skill: Omit<SkillRecord, "editable">): Skill {
    if (!/^[a-z0-9]+(-[a-z0-9]+)*$/.test(entryName(skill.name))) {
      throw invalid("A skill's name can only have lowercase letters, digits and hyphens.");
    }
    if (records.get(keyOf(agentId, skill.name))) {
      throw conflict(`A skill named "${skill.name}" already exists.`);
    }
    return keep(agentId, { ...skill, editable: true });
  }

  function install(agentId: string, source: string, ownName: string | undefined) {
    const [first, ...more] = skillsAt(source);
    if (!first) throw invalid(`Could not fetch skill: there is no SKILL.md in ${source}.`);
    if (more.length > 0) return refuseSeveral(source, [first, ...more]);
    const { from, name, ...found } = first;
    if (from.includes("dangerous")) {
      throw invalid("The security scan refused this skill: it downloads and runs a script.");
    }
    return add(agentId, { ...found, name: ownName ?? name, source: "remote" });
  }

  const lessonsOf = (agentId: string, name: string) =>
    found(get(agentId, name).lessons, "The skill's book of lessons");

  const learn: Step = {
    act({ agentId }) {
      keep(agentId, TIDY_DATES);
      return [
        { notice: { kind: "skill_learned", text: `Learned a skill: ${TIDY_DATES.name}` } },
        { say: "I learned something from this. My page shows the lessons." },
      ];
    },
  };

  return {
    routes: {
      "GET /agents/:id/skills": ({ params: [id] }) =>
        skillsOf(id).map(({ content, lessons, ...listed }) => listed),
      "POST /agents/:id/skills": ({ params: [id], body }) =>
        add(id, {
          name: text(body, "name"),
          description: text(body, "description"),
          content: text(body, "content"),
          source: "managed",
        }),
      "POST /agents/:id/skills/install": ({ params: [id], body }) =>
        install(id, text(body, "source").trim(), "name" in body ? text(body, "name") : undefined),
      "GET /agents/:id/skills/config": ({ params: [id] }) => configOf(id),
      "PATCH /agents/:id/skills/config": ({ params: [id], body }) => {
        const paths = texts({ ...configOf(id), ...body }, "paths");
        return configs.put(agents.get(id).id, { paths });
      },
      "GET /agents/:id/skills/:name": ({ params: [id, name] }) => {
        const { lessons, ...skill } = get(id, name);
        return skill;
      },
      "PUT /agents/:id/skills/:name": ({ params: [id, name], body }) =>
        void keep(id, { ...editable(id, name), content: text(body, "content") }),
      "DELETE /agents/:id/skills/:name": ({ params: [id, name] }) =>
        records.remove(keyOf(id, editable(id, name).name)),
      "GET /agents/:id/skills/:name/lessons": ({ params: [id, name] }) => ({
        bullets: lessonsOf(id, name),
      }),
      "DELETE /agents/:id/skills/:name/lessons/:lesson": ({ params }) => {
        const [id, name, retired] = params;
        const lessons = lessonsOf(id, name).filter((lesson) => lesson.id !== retired);
        return { bullets: keep(id, { ...get(id, name), lessons }).lessons };
      },
    },
    scenarios: [{ command: "/learn", about: "a learned skill with its lessons", steps: [learn] }],
    furnish(crew) {
      for (const { id, name } of crew) for (const skill of CREW_SKILLS[name] ?? []) keep(id, skill);
    },
    forgetAgent(id) {
      records.removeWhere(({ agentId }) => agentId === id);
      configs.remove(id);
    },
  };
}

/** The one refusal that isn't an error record: it lists what can be installed instead. */
function refuseSeveral(source: string, found: readonly FoundSkill[]) {
  const skills = found.map(({ name, from }) => ({ name, source: from }));
  const list = found.map(({ name, from }) => `${name} (${from})`).join(", ");
  const error = `${source} has ${skills.length} skills: ${list}. Install one at a time with its source.`;
  return (response: ServerResponse) =>
    response
      .writeHead(400, { "content-type": "application/json" })
      .end(JSON.stringify({ code: "multiple_skills", skills, error }));
}
