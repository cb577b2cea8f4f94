import { beforeEach, expect, it, vi } from "vitest";
import type { SkillRecord } from "../../shared/agents.ts";
import { resetHqStores } from "../lib/hq-store.ts";
import { answerLost, installFakeBridge } from "../testing/fake-bridge.ts";
import { useAgentSkillsStore } from "./agent-skills-store.ts";

beforeEach(resetHqStores);

const store = useAgentSkillsStore.getState;
const skillOf = (name: string) => ({ name, source: "managed", editable: true }) as SkillRecord;
const refusal = (told: string | object) =>
  new Error(typeof told === "string" ? told : JSON.stringify(told));
const choices = ["a", "b"].map((name) => ({ name, source: `o/pack/${name}` }));
const sentence = (list: string) =>
  `Could not fetch skill: o/pack has 2 skills: ${list}. Install one at a time with its source.`;

it.each([
  [
    "a list",
    { code: "multiple_skills", skills: choices, error: sentence("a, b") },
    { label: "o/pack", choices },
  ],
  [
    "a list without a name",
    { code: "multiple_skills", skills: choices, error: "No." },
    { label: "typed", choices },
  ],
  ["a sentence", sentence("a (o/pack/a), b (o/pack/b)"), { label: "o/pack", choices }],
  ["one skill", { code: "multiple_skills", skills: [choices[0]], error: sentence("a (x)") }, null],
  ["a broken list", { code: "multiple_skills", skills: [1, 2], error: "No." }, null],
])("reads the refusal of an install with %s", async (_, body, pack) => {
  installFakeBridge({
    skillsList: async () => [],
    skillsGetConfig: async () => ({ paths: [] }),
    skillsInstall: () => Promise.reject(refusal(body)),
  });
  await store().load("a");
  const said = typeof body === "string" ? body : body.error;
  await expect(store().install("a", "typed")).rejects.toThrow(said);
  expect(store()).toMatchObject(
    pack ? { error: null, picker: pack } : { error: said, picker: null },
  );
});

it("nothing that comes late for one agent reaches the next", async () => {
  const late = Promise.withResolvers<never>();
  const lateList = Promise.withResolvers<SkillRecord[]>();
  installFakeBridge({
    skillsList: async (id) => (id === "a" ? lateList.promise : [skillOf(id)]),
    skillsGetConfig: async (id) => ({ paths: [`/${id}`] }),
    skillsUpdateConfig: async (_, config) => config,
    skillsRemove: () => late.promise,
    skillsInstall: () => late.promise,
  });
  const work = [store().load("a"), store().remove("a", "x"), store().install("a", "o/pack")];
  await store().load("b");
  lateList.resolve([skillOf("a")]);
  late.reject(refusal({ code: "multiple_skills", skills: choices, error: "No." }));
  await Promise.allSettled([...work, store().savePaths("a", () => ["/late"])]);
  expect(store()).toMatchObject({
    skills: [skillOf("b")],
    config: { paths: ["/b"] },
    error: null,
    picker: null,
  });
});

it("what is read again after a refused change doesn't reach the next agent", async () => {
  const again = Promise.withResolvers<SkillRecord[]>();
  const skillsList = vi.fn(async (id: string) => [skillOf(id)]);
  installFakeBridge({
    skillsList,
    skillsGetConfig: async () => ({ paths: [] }),
    skillsRemove: () => Promise.reject(refusal("In use")),
  });
  await store().load("a");
  skillsList.mockReturnValueOnce(again.promise);
  await expect(store().remove("a", "x")).rejects.toThrow("In use");
  await store().load("b");
  again.resolve([skillOf("a")]);
  await new Promise((resolve) => setTimeout(resolve));
  expect(store()).toMatchObject({ skills: [skillOf("b")], error: null });
});

it("a change whose outcome is known late ends like any other", async () => {
  vi.useFakeTimers();
  const skillsGet = vi.fn(async (): Promise<SkillRecord | null> => null);
  for (let reads = 0; reads < 5; reads += 1) skillsGet.mockRejectedValueOnce(new Error("Away."));
  const skillsList = vi
    .fn()
    .mockResolvedValueOnce([skillOf("x")])
    .mockResolvedValue([]);
  installFakeBridge({
    skillsList,
    skillsGetConfig: async () => ({ paths: [] }),
    skillsRemove: () => Promise.reject(answerLost()),
    skillsGet,
  });
  await store().load("a");
  const removal = store().remove("a", "x");
  await vi.advanceTimersByTimeAsync(5000);
  expect(store()).toMatchObject({
    skills: [skillOf("x")],
    error: expect.stringMatching("We are checking"),
  });
  await vi.advanceTimersByTimeAsync(60_000);
  await removal;
  expect(store()).toMatchObject({ skills: [], error: null });
  vi.useRealTimers();
});

it("an install that takes long ends without a word of doubt", async () => {
  vi.useFakeTimers();
  const installed = Promise.withResolvers<void>();
  installFakeBridge({
    skillsList: async () => [],
    skillsGetConfig: async () => ({ paths: [] }),
    skillsInstall: () => installed.promise,
  });
  await store().load("a");
  const install = store().install("a", "git:o/x");
  await vi.advanceTimersByTimeAsync(20_000);
  expect(store().error).toMatch("We are checking");
  installed.resolve();
  await install;
  expect(store().error).toBeNull();
  vi.useRealTimers();
});

it("a saved text is held although the reload fails", async () => {
  const skillsList = vi.fn().mockResolvedValueOnce([{ ...skillOf("x"), content: "old" }]);
  installFakeBridge({
    skillsList: skillsList.mockRejectedValue(new Error("Busy")),
    skillsGetConfig: async () => ({ paths: [] }),
    skillsGet: async () => skillOf("x"),
    skillsUpdateContent: async () => {},
  });
  await store().load("a");
  await store().edit("a", "x", () => "new");
  expect(store()).toMatchObject({ skills: [{ content: "new" }], error: "Busy" });
});

it.each([
  ["go on unseen once the picker is closed", () => store().closePicker(), 3],
  ["stop once another HQ is active", resetHqStores, 2],
])("the chosen installs %s", async (_, meanwhile, calls) => {
  const skillsInstall = vi
    .fn(async () => {})
    .mockRejectedValueOnce(refusal({ code: "multiple_skills", skills: choices, error: "No." }));
  installFakeBridge({ skillsInstall });
  await store().load("a");
  await expect(store().install("a", "o/pack")).rejects.toThrow();
  const installs = [store().installChoices("a", choices), store().installChoices("a", choices)];
  meanwhile();
  await Promise.all(installs);
  expect([skillsInstall.mock.calls.length, store().picker]).toEqual([calls, null]);
});

it("a skill before a plugin's of the same name comes and goes although the answers are lost", async () => {
  const ofPlugin: SkillRecord = { ...skillOf("x"), source: "plugin", editable: false };
  let skill = ofPlugin;
  const leaving = (now: SkillRecord) => async () => {
    skill = now;
    throw answerLost();
  };
  installFakeBridge({
    // What stands there by the time of the answer.
    skillsList: () => Promise.resolve().then(() => [skill]),
    skillsGet: async () => skill,
    skillsGetConfig: async () => ({ paths: [] }),
    skillsInstall: leaving(skillOf("x")),
    skillsRemove: leaving(ofPlugin),
  });
  await store().load("a");
  await store().install("a", "git:o/x");
  expect(store().skills).toEqual([skillOf("x")]);
  await store().remove("a", "x");
  expect(store().skills).toEqual([ofPlugin]);
});

it("an install whose answer was lost isn't taken for the one before it", async () => {
  const names = ["old"];
  installFakeBridge({
    skillsList: async () => names.map(skillOf),
    skillsGetConfig: async () => ({ paths: [] }),
    async skillsInstall(_, source) {
      if (source === "o/pack") throw refusal({ code: "multiple_skills", skills: choices });
      if (source === "o/pack/b") throw answerLost();
      names.push("a");
    },
  });
  await store().load("a");
  await expect(store().install("a", "o/pack")).rejects.toThrow();
  vi.useFakeTimers();
  const installs = store().installChoices("a", choices);
  await vi.runAllTimersAsync();
  await installs;
  vi.useRealTimers();
  expect([...(store().picker?.results.values() ?? [])].map(({ status }) => status)).toEqual([
    "installed",
    "failed",
  ]);
});
