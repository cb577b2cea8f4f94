import { expect, test } from "vitest";
import { floorFaults, importsOf } from "./floors.ts";

const faults = (...pairs: (readonly [string, string])[]) =>
  floorFaults(
    pairs.flatMap(([file, path]) =>
      importsOf(`apps/desktop/src/${file}`, `import { a } from "${path}";`),
    ),
  ).join("\n");

test.each([
  ["renderer/chat/a.tsx", "../ui/b.tsx", /^$/],
  ["renderer/chat/a.test.tsx", "../frame/b.tsx", /^$/],
  ["renderer/chat/a.tsx", "../frame/b.tsx", /upwards/],
  ["renderer/chat/a.tsx", "../settings/b.tsx", /two screens/],
  ["renderer/chat/a.tsx", "../testing/b.tsx", /tests only/],
  ["renderer/chat/a.tsx", "../../main/lib/b.ts", /only shared/],
  ["renderer/new/a.tsx", "../ui/b.tsx", /no floor/],
  ["main/tray/a.ts", "../ipc/b.ts", /upwards/],
  ["main/lib/a.ts", "../tray/b.ts", /upwards/],
  ["../../hq/src/a.ts", "../../desktop/src/main/lib/b.ts", /only shared/],
])("%s imports %s", (file, path, fault) => {
  expect(faults([file, path])).toMatch(fault);
});

test("neighbours use each other in one direction", () => {
  expect(
    faults(["main/tray/a.ts", "../window/b.ts"], ["main/window/c.ts", "../tray/d.ts"]),
  ).toContain("tray -> window -> tray");
});
