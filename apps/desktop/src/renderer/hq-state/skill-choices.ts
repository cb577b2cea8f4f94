import { isRecord, parseJson } from "../../shared/records.ts";
import { ipcErrorMessage } from "../asking/ipc-error.ts";
import { plural } from "../words/plural.ts";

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

/** A source holds several skills, to be installed one by one. Its message is the HQ's sentence. */
export class SeveralSkillsError extends Error {
  readonly pack: Pick<SkillPickerState, "label" | "choices">;

  constructor(sentence: string, pack: SeveralSkillsError["pack"]) {
    super(sentence);
    this.pack = pack;
  }
}

/** The failure of an install to tell. The HQ's list of several skills arrives in its whole answer. */
export function installFailure(failure: unknown, typed: string): unknown {
  const message = ipcErrorMessage(failure);
  const answer = parseJson(message);
  const body = isRecord(answer) ? answer : {};
  const sentence = typeof body.error === "string" ? body.error : message;
  const [, label = typed, list = ""] = MULTI_SKILL_RE.exec(sentence) ?? [];
  const choices =
    choicesIn(body) ??
    Array.from(list.matchAll(ENTRY_RE), ([, name = "", source = ""]) => ({ name, source }));
  if (choices.length > 1) return new SeveralSkillsError(sentence, { label, choices });
  return sentence === message ? failure : new Error(sentence);
}

function choicesIn({ code, skills }: Readonly<Record<string, unknown>>): SkillChoice[] | null {
  if (code !== "multiple_skills" || !Array.isArray(skills)) return null;
  if (skills.length < 2 || !skills.every(isSkillChoice)) return null;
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
