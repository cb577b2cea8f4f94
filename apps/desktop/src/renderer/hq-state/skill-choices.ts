import { parseJson } from "../../shared/json.ts";
import { isRecord } from "../../shared/records.ts";
import { ipcErrorMessage } from "../lib/ipc-error.ts";
import { plural } from "../lib/plural.ts";

/** One of the skills in a source that holds several. */
export interface SkillChoice {
  readonly name: string;
  readonly source: string;
}

export type SkillInstallResult =
  | { readonly status: "installing" | "installed" }
  | { readonly status: "failed"; readonly reason: string };

export interface SkillPickerState {
  readonly agentId: string;
  /** The source as the HQ called it, else as it was typed. */
  readonly label: string;
  readonly choices: readonly SkillChoice[];
  /** By the choice's source. */
  readonly results: ReadonlyMap<string, SkillInstallResult>;
  readonly running: boolean;
}

const MULTI_SKILL_RE =
  /^(?:Could not fetch skill: )?(.+?) has \d+ skills: (.+)\. Install one at a time with its source\.$/s;
const ENTRY_RE = /([^,()]+) \(([^()]+)\)(?:, |$)/g;

/** Reads the refusal of a source with several skills; null for any other failure. */
export function multiSkillChoices(
  failure: unknown,
  typed: string,
): Pick<SkillPickerState, "label" | "choices"> | null {
  const [, label = typed, list = ""] = MULTI_SKILL_RE.exec(ipcErrorMessage(failure)) ?? [];
  const choices =
    choicesInBody(ipcErrorMessage(failure)) ??
    Array.from(list.matchAll(ENTRY_RE), ([, name = "", source = ""]) => ({ name, source }));
  return choices.length > 1 ? { label, choices } : null;
}

function choicesInBody(message: string): SkillChoice[] | null {
  const body = parseJson(message);
  const skills = isRecord(body) && body.code === "multiple_skills" && body.skills;
  if (!Array.isArray(skills) || skills.length < 2 || !skills.every(isSkillChoice)) return null;
  return skills.map(({ name, source }) => ({ name, source }));
}

const isSkillChoice = (value: unknown): value is SkillChoice =>
  isRecord(value) && typeof value.name === "string" && typeof value.source === "string";

export function pickerStatusText({ choices, results, running }: SkillPickerState): string {
  if (running) {
    const now = choices.find(({ source }) => results.get(source)?.status === "installing");
    return now ? `Installing ${now.name}.` : "Installing.";
  }
  if (results.size === 0) return "";
  const installed = [...results.values()].filter(({ status }) => status === "installed").length;
  const failed = results.size - installed;
  const good = `${plural(installed, "skill")} installed.`;
  return failed === 0 ? good : `${good} ${plural(failed, "skill")} failed.`;
}
