import { posix } from "node:path";

/** One file's import of another, both by their path from the repository's root. */
export interface Import {
  readonly from: string;
  readonly to: string;
}

const SOURCE = "apps/desktop/src";
const SCREENS = ["chat", "agents", "deploy", "settings", "office", "setup"];

/** The page from the ground up. */
const PAGE_FLOORS = [
  ["ui", "hands", "asking", "words", "lib"],
  ["chat-state", "hq-state", "drafts"],
  ["transcript", "providers", "connection", "account", "pets", "agent-parts", "integrations"],
  SCREENS,
  ["frame", "companion"],
];

/** The main process from the ground up; "*" stands for every service. */
const MAIN_FLOORS = [["lib"], ["*"], ["ipc"], ["compose"]];

/** The folders whose own folders may use each other in one direction only. */
const ONE_WAY = [SOURCE, `${SOURCE}/main`, `${SOURCE}/main/hq-connection`, `${SOURCE}/renderer`];

/** What is wrong with the way in which these imports run, a sentence each. */
export function floorFaults(imports: readonly Import[]): string[] {
  const shipped = imports.filter(({ from }) => !isForTests(from));
  const wrongWays = shipped.flatMap((one) => {
    const fault = faultOf(one);
    return fault ? [`${one.from} imports ${one.to}: ${fault}`] : [];
  });
  return [...wrongWays, ...ONE_WAY.flatMap((parent) => cyclesIn(parent, shipped))];
}

export function importsOf(file: string, text: string): Import[] {
  return Array.from(text.matchAll(/\b(?:from|import)\s*\(?\s*"(\.[^"]*)"/g), ([, path = ""]) => ({
    from: file,
    to: posix.join(posix.dirname(file), path),
  }));
}

const isForTests = (path: string): boolean =>
  /\.(test|bench)\.|\/(testing|flows|[\w-]+-tests)\//.test(path);

function faultOf({ from, to }: Import): string | null {
  if (isForTests(to)) return "that is for tests only";
  const [own, other] = [folderIn(SOURCE, from), folderIn(SOURCE, to)];
  if (other === null) return own === null ? null : "the application takes nothing from outside";
  if (own !== other) return other === "shared" ? null : "only shared/ is for everyone";
  if (own === "main") return upwards(`${SOURCE}/main`, MAIN_FLOORS, { from, to });
  return own === "renderer" ? upwards(`${SOURCE}/renderer`, PAGE_FLOORS, { from, to }) : null;
}

function upwards(parent: string, floors: readonly string[][], { from, to }: Import): string | null {
  const [own, other] = [folderIn(parent, from), folderIn(parent, to)];
  // An entry script stands above all floors.
  const floorOf = (folder: string | null) =>
    folder === null
      ? floors.length
      : floors.findLastIndex((floor) =>
          floor.includes(floors.flat().includes(folder) ? folder : "*"),
        );
  if (floorOf(own) < 0) return `${own}/ has no floor yet in tools/test/floors.ts`;
  if (floorOf(other) > floorOf(own)) return "imports never run upwards";
  const areScreens = floors[floorOf(own)] === SCREENS && floors[floorOf(other)] === SCREENS;
  return areScreens && own !== other ? "what two screens need moves down a floor" : null;
}

function cyclesIn(parent: string, imports: readonly Import[]): string[] {
  const uses = new Map<string, Set<string>>();
  for (const { from, to } of imports) {
    const [own, other] = [folderIn(parent, from), folderIn(parent, to)];
    if (own && other && own !== other) uses.set(own, (uses.get(own) ?? new Set()).add(other));
  }
  const cycles: string[] = [];
  const seen = new Set<string>();
  const visit = (folder: string, way: readonly string[]) => {
    if (way.includes(folder)) {
      const circle = [...way.slice(way.indexOf(folder)), folder].join(" -> ");
      cycles.push(`${parent}: these folders import each other: ${circle}`);
    } else if (!seen.has(folder)) {
      seen.add(folder);
      for (const next of uses.get(folder) ?? []) visit(next, [...way, folder]);
    }
  };
  for (const folder of uses.keys()) visit(folder, []);
  return cycles;
}

/** The folder directly under `parent` in which the file lies. */
function folderIn(parent: string, file: string): string | null {
  if (!file.startsWith(`${parent}/`)) return null;
  const [folder = "", ...rest] = file.slice(parent.length + 1).split("/");
  return rest.length > 0 ? folder : null;
}
