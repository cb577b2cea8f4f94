import type { SkillRecord, SkillsConfig } from "../../shared/agents.ts";
import { ipcErrorMessage } from "../asking/ipc-error.ts";
import { untilKnown } from "../asking/outcome-unknown.ts";
import { api } from "../lib/api.ts";
import { createHqStoreWith, holdHq } from "../lib/hq-store.ts";
import { includes } from "../lib/reuse.ts";
import { settle } from "./settle.ts";
import { holdShownAgent, NOBODY } from "./shown-agent.ts";
import {
  installFailure,
  SeveralSkillsError,
  type SkillChoice,
  type SkillInstallResult,
  type SkillPickerState,
} from "./skill-choices.ts";

const NOTHING = {
  skills: [] as readonly SkillRecord[],
  config: {} as Partial<SkillsConfig>,
  picker: null as SkillPickerState | null,
};

type NewSkill = Required<Pick<SkillRecord, "name" | "description" | "content">>;

/** The skills of one agent, and the choice among those of a source that holds several. */
export const useAgentSkillsStore = createHqStoreWith({ ...NOBODY, ...NOTHING }, (set, get) => {
  const holding = holdShownAgent(set, get, NOTHING, async (agentId) => {
    const [skills, config] = await Promise.all([
      api.skillsList(agentId),
      api.skillsGetConfig(agentId),
    ]);
    return { skills, config };
  });
  const { common, isShown, ask, reload, refresh, change, remove } = holding;

  /** The HQ decides the name: with the answer lost, the skill is the one that is new. */
  async function installed(agentId: string, source: string, name?: string): Promise<unknown> {
    const keys = async () => (await api.skillsList(agentId)).map(skillKey);
    // What the page holds may be another agent's, or older than the last install. A list that is read
    // while the install runs may hold its skill already.
    const before = await keys().catch(() => null);
    return settle(
      () =>
        api.skillsInstall(agentId, source, name).catch((failure) => {
          throw installFailure(failure, source);
        }),
      async () => before !== null && (await keys()).some((skill) => !before.includes(skill)),
    );
  }

  return {
    ...common,
    closePicker: () => set({ picker: null }),
    create: (agentId: string, { name, description, content }: NewSkill) =>
      change(
        agentId,
        () => api.skillsCreate(agentId, name, description, content),
        async () => (await api.skillsGet(agentId, name))?.content === content,
      ),
    remove: (agentId: string, name: string) =>
      remove(
        agentId,
        () => api.skillsRemove(agentId, name),
        async () => {
          // Once it is gone, a plugin's skill of the same name may appear in its place.
          const now = await api.skillsGet(agentId, name);
          return !now || !isEditable(now);
        },
      ),

    /** Makes the text from what the HQ holds by then, and gives it: the agent writes its skills too. */
    async edit(
      agentId: string,
      name: string,
      textFrom: (held: string | undefined) => string,
    ): Promise<string> {
      const content = await ask(agentId, async () =>
        textFrom((await api.skillsGet(agentId, name))?.content),
      );
      await change(
        agentId,
        () => api.skillsUpdateContent(agentId, name, content),
        async () => (await api.skillsGet(agentId, name))?.content === content,
        // Should the reload fail, the next edit must not start from the old text. Where the HQ lists
        // none, the text is the form's.
        () => ({
          skills: get().skills.map((skill) =>
            skill.name === name && isEditable(skill) && skill.content !== undefined
              ? { ...skill, content }
              : skill,
          ),
        }),
      );
      return content;
    },
    // Other directories bring other skills.
    async savePaths(
      agentId: string,
      pathsFrom: (held: readonly string[]) => readonly string[],
    ): Promise<void> {
      const wanted = await ask(agentId, async () => {
        const held: Partial<SkillsConfig> = await api.skillsGetConfig(agentId);
        // The HQ may keep more settings there, which have to go back with the paths.
        return { ...held, paths: pathsFrom(held.paths ?? []) };
      });
      await change(
        agentId,
        () => api.skillsUpdateConfig(agentId, wanted),
        async () => {
          const now = await api.skillsGetConfig(agentId);
          return includes(now, wanted) && now;
        },
        (config) => ({ config }),
      );
    },

    /** A source with several skills fails too, but with `picker` in place of `error`. */
    async install(agentId: string, source: string, name?: string): Promise<void> {
      set({ picker: null });
      try {
        await ask(agentId, () => installed(agentId, source, name));
      } catch (failure) {
        if (failure instanceof SeveralSkillsError && isShown(agentId)) {
          const picker = { ...failure.pack, agentId, results: new Map(), running: false };
          set({ error: null, picker });
        } else refresh(agentId);
        throw failure;
      }
      await reload(agentId);
    },

    /** One after the other. Never fails: each outcome stands in the picker. */
    async installChoices(agentId: string, choices: readonly SkillChoice[]): Promise<void> {
      const { picker } = get();
      if (picker?.agentId !== agentId || picker.running) return;
      let own = picker;
      // Once the picker is closed or replaced the installs go on, unseen.
      const update = (patch: Partial<SkillPickerState>) => {
        if (get().picker !== own) return;
        own = { ...own, ...patch };
        set({ picker: own });
      };
      const record = (source: string, result: SkillInstallResult) =>
        update({ results: new Map(own.results).set(source, result) });

      const isSameHq = holdHq();
      update({ running: true });
      for (const { source } of choices) {
        if (!isSameHq()) return;
        record(source, { status: "installing" });
        try {
          // The picker says that it is being installed, however long that takes.
          await untilKnown(installed(agentId, source), () => {});
          record(source, { status: "installed" });
        } catch (failure) {
          record(source, { status: "failed", reason: ipcErrorMessage(failure) });
        }
      }
      update({ running: false });
      await reload(agentId);
    },
  };
});

/** Skills of different sources may share a name. */
export const skillKey = ({ source, name }: SkillRecord): string => `${source}/${name}`;

export const isEditable = ({ editable, source }: SkillRecord): boolean =>
  editable && source !== "plugin";
