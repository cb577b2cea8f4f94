import { existsSync, readdirSync, readFileSync } from "node:fs";
import { basename, isAbsolute, join } from "node:path";
import { invalid } from "../../failure.ts";

export interface FoundSkill {
  readonly name: string;
  readonly description: string;
  readonly content: string;
  /** What installs this one alone. */
  readonly from: string;
}

const SKILL_FILE = "SKILL.md";
const PACK = ["meeting-notes", "dangerous-cleanup", "release-notes"];

/** A folder is really read. Nothing is downloaded: the skills of any other source are made up. */
export function skillsAt(source: string): FoundSkill[] {
  if (isAbsolute(source)) return skillsInFolder(source);
  const name = /^(?:git:|https:\/\/)[^@]+\/([\w.-]+)(?:@\S+)?$/.exec(source)?.[1];
  if (!name) throw invalid("A source is git:owner/repo, an https address or a full folder path.");
  if (!name.endsWith("pack")) return [madeUp(name, source)];
  return PACK.map((one) => madeUp(one, source.replace(/(@\S+)?$/, `/${one}$1`)));
}

/** The folder's own skill, else those of the folders in it. */
export function skillsInFolder(folder: string): FoundSkill[] {
  const hasSkill = (one: string) => existsSync(join(one, SKILL_FILE));
  try {
    if (hasSkill(folder)) return [readSkill(folder)];
    return readdirSync(folder)
      .map((name) => join(folder, name))
      .filter(hasSkill)
      .map(readSkill);
  } catch {
    return [];
  }
}

function readSkill(folder: string): FoundSkill {
  const file = readFileSync(join(folder, SKILL_FILE), "utf8");
  const [, head = "", content = file] = /^---\r?\n(.*?)\r?\n---\s*(.*)$/s.exec(file) ?? [];
  const field = (name: string) => new RegExp(`^${name}: *(.+)$`, "m").exec(head)?.[1]?.trim();
  const name = field("name") ?? basename(folder);
  return { name, description: field("description") ?? "", content, from: folder };
}

function madeUp(name: string, from: string): FoundSkill {
  const topic = name.replaceAll("-", " ");
  const content = `# ${topic}\n\n1. Gather what is there.\n2. Put it in order.\n3. Say what is missing.\n`;
  return { name, description: `When the user asks for ${topic}.`, content, from };
}
