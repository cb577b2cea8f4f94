import type { BridgeMethod, BridgeTable } from "@orvanta/desktop/shared/bridge-kinds.ts";

/** Names each method of the bridge that the main process leaves unserved, which no type can tell. */
export function unservedMethods(table: BridgeTable, mainProcess: string): string[] {
  const found = (pattern: RegExp) =>
    new Set(Array.from(mainProcess.matchAll(pattern), ([, name]) => name));
  const registered = found(
    /\b(?:handle|on|onCompanion|pass)\(\s*(?:bridge\.)?([\w.]+?)(?:\.channel)?,/g,
  );
  const named = found(/\bbridge\.(\w+)/g);
  return methodsOf(table).flatMap(([name, { kind }]) => {
    if (kind === "event") return named.has(name) ? [] : [`Nothing pushes bridge.${name}`];
    return registered.has(name) ? [] : [`No handler is registered for bridge.${name}`];
  });
}

const methodsOf = (table: BridgeTable, group = ""): [name: string, BridgeMethod][] =>
  Object.entries(table).flatMap(([name, entry]) =>
    isMethod(entry) ? [[group + name, entry]] : methodsOf(entry, `${group}${name}.`),
  );

const isMethod = (entry: BridgeMethod | BridgeTable): entry is BridgeMethod =>
  typeof entry.kind === "string";
