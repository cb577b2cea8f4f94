import { expect, test } from "vitest";
import { missingBuilds } from "./builds.ts";

const build = (os: string, ...cpu: string[]) => ({ os: [os], cpu, optional: true });

test("a package without a build for one of the systems is named", () => {
  const parts = { linux: "1", musl: "1", mac: "1", windows: "1" };
  const packages = {
    "node_modules/compiler": { optionalDependencies: parts },
    "node_modules/linux": build("linux", "x64", "arm64"),
    "node_modules/mac": build("darwin", "arm64"),
    "node_modules/compiler/node_modules/mac": build("darwin", "x64", "arm64"),
    "node_modules/windows": build("win32", "x64"),
    "node_modules/watcher": { optionalDependencies: { events: "1", clock: "1" } },
    "node_modules/events": { os: ["darwin"], optional: true },
    "node_modules/clock": build("win32", "x64", "arm64"),
  };
  expect(missingBuilds(packages)).toEqual([]);
  expect(
    missingBuilds({
      ...packages,
      "node_modules/bundler": { optionalDependencies: parts },
      "node_modules/linux": build("linux", "x64"),
      "node_modules/musl": { ...build("linux", "arm64"), libc: ["musl"] },
      "node_modules/needed": { os: ["darwin", "linux"] },
    }),
  ).toEqual([
    "node_modules/compiler has no build for linux on arm64",
    "node_modules/bundler has no build for linux on arm64",
    "node_modules/bundler has no build for darwin on x64",
    "node_modules/needed has no build for win32 on x64",
  ]);
});
