import { expect, it } from "vitest";
import { chainChoices, modelLabel, withPrimary } from "./model-chain.ts";
import { type ModelOption, toModelOption } from "./model-options.ts";

const OPTIONS = ["a/1", "a/2", "b/1", "c/1"].map((value) =>
  toModelOption(
    { value, label: value, provider: value.charAt(0) },
    ["a-api-key:x", "c-api-key:x"],
    [],
  ),
);
const labels = (options: readonly ModelOption[]) => options.map(({ label }) => label);

it.each([
  [undefined, ["a/1", "a/2", "b/1 (no key)", "c/1"], "a/1"],
  [["c"], ["a/2 (not allowed)", "b/1 (not allowed) (no key)", "c/1"], "c/1"],
  [[], ["a/2 (not allowed)", "b/1 (not allowed) (no key)"], undefined],
])("with the providers %j a chain is offered %j", (allowed, offered, next) => {
  const { visible, nextFallback } = chainChoices(["a/2", "b/1"], OPTIONS, allowed);
  expect([labels(visible), nextFallback]).toEqual([offered, next]);
});

it("a fallback's row leaves out what the chain uses elsewhere", () => {
  const choices = chainChoices(["a/1", "a/2", "c/1"], OPTIONS);
  expect(labels(choices.forFallback("c/1"))).toEqual(["b/1 (no key)", "c/1"]);
});

it.each([
  ["a", "c", { model: "c", fallbackModels: ["b", "a"] }],
  ["a", "d", { model: "d", fallbackModels: ["b", "c"] }],
  ["", "c", { model: "c", fallbackModels: ["b"] }],
])("with %j first and b and c behind it, the choice of %s leaves %j", (model, chosen, chain) => {
  expect(withPrimary({ model, fallbackModels: ["b", "c"] }, chosen)).toEqual(chain);
});

it("a saved model that the HQ no longer lists is noticed, and named by its id", () => {
  expect(chainChoices(["", "a/1"], OPTIONS).lacksSavedModel).toBe(false);
  expect(chainChoices(["a/1", "x/y/z"], OPTIONS).lacksSavedModel).toBe(true);
  expect(["x/y/z", "plain"].map((id) => modelLabel(OPTIONS, id))).toEqual(["y/z", "plain"]);
});
