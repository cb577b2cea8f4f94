import { mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, it, onTestFinished } from "vitest";
import { startTestHq } from "../../testing/test-hq.ts";

it("skills are read from folders: installed as a copy, or listed where they lie", async () => {
  const hq = await startTestHq();
  onTestFinished(hq.remove);
  const folder = join(hq.dataDir, "shelf");
  for (const name of ["one", "two"]) {
    mkdirSync(join(folder, name), { recursive: true });
    writeFileSync(
      join(folder, name, "SKILL.md"),
      `---\ndescription: For ${name}\n---\nDo ${name}.`,
    );
  }
  const skills = `/agents/${(await hq.newConversation()).agentId}/skills`;
  const install = (source: string, name?: string) =>
    hq.request("POST", `${skills}/install`, { source, name });

  const one = join(folder, "one");
  expect((await install(folder)).body).toMatchObject({
    code: "multiple_skills",
    skills: [{ name: "one", source: one }, { name: "two" }],
  });
  const tries = [await install(one), await install(one), await install(one, "config")];
  expect(tries.map(({ status }) => status)).toEqual([200, 409, 400]);
  expect((await hq.request("GET", `${skills}/one`)).body.content).toBe("Do one.");

  await hq.request("PATCH", `${skills}/config`, { paths: [folder, "/nowhere"] });
  expect((await hq.request("GET", skills)).body).toEqual([
    { name: "one", description: "For one", source: "remote", editable: true },
    { name: "two", description: "For two", source: "managed", editable: false },
  ]);
  expect((await hq.request("DELETE", `${skills}/two`)).status).toBe(400);
});
