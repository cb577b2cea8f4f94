// @vitest-environment happy-dom
import { act, renderHook } from "@testing-library/react";
import { expect, test } from "vitest";
import type { ProviderKeyCheck } from "../../shared/models.ts";
import { installFakeBridge } from "../testing/fake-bridge.ts";
import { useKeyChecks } from "./key-checks.ts";

test("only a slot's newest check counts, in whatever order the answers come", async () => {
  // Holds the open requests in the order they were made, so that the test can answer them in
  // another.
  const asked: PromiseWithResolvers<ProviderKeyCheck>[] = [];
  const ask = () => {
    const answer = Promise.withResolvers<ProviderKeyCheck>();
    asked.push(answer);
    return answer.promise;
  };
  // Live checks and stored reads share the one list.
  installFakeBridge({ credentialsCheckKey: ask, credentialsKeyCheck: ask });
  const { result } = renderHook(useKeyChecks);
  const { startCheck, readStoredCheck } = result.current;
  await act(async () => {
    // The read has to start first: once a live check of the slot is running, a read returns
    // without asking.
    readStoredCheck("a", "openai", "work");
    for (const slot of ["a", "a", "b"]) startCheck(slot, "openai", "work");
  });
  const [stored, older, newer, other] = asked;
  await act(async () => {
    // The newest answers first. The two refusals for the same slot come later and must not replace
    // it, one being from an older check and the other from a read begun before any check.
    newer?.resolve({ result: "accepted", checkedAt: null });
    older?.resolve({ result: "not_accepted", checkedAt: null });
    stored?.resolve({ result: "not_accepted", checkedAt: null });
    // A refused request ends as "not_checked" rather than staying at "checking".
    other?.reject(new Error("refused"));
  });
  const known = { a: { result: "accepted" }, b: { result: "not_checked" } };
  expect(Object.fromEntries(result.current.checks)).toMatchObject(known);

  // No check of the slot is running now, so this read does ask. Its failure must leave the
  // accepted result in place.
  await act(async () => {
    readStoredCheck("a", "openai", "work");
    asked.at(-1)?.reject(new Error("HQ is not reachable."));
  });
  expect(Object.fromEntries(result.current.checks)).toMatchObject(known);
});
