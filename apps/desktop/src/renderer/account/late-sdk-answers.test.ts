// @vitest-environment happy-dom
import { expect, test } from "vitest";
import { ignoreLateSdkAnswers } from "./late-sdk-answers.ts";

test("an answer that was overtaken doesn't tell who is signed in", async () => {
  ignoreLateSdkAnswers();
  const tells = async (updated_at: number) => {
    const payload = { response: {}, client: { updated_at } };
    await Reflect.get(window, "__internal_onAfterResponse")({}, { payload });
    return "client" in payload;
  };
  expect(await tells(20_000)).toBe(true);
  expect(await tells(5000)).toBe(false);
  expect(await tells(19_990)).toBe(true);
  expect(await tells(30_000)).toBe(true);
  expect(await tells(20_000)).toBe(false);
});
