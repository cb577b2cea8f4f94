/*
 * Follows one list of agents through several changes, where each step builds on the faces that the
 * earlier ones gave.
 */
import { expect, test } from "vitest";
import type { AgentRecord } from "../../shared/agents.ts";
import { useAgentsStore } from "../hq-state/agents-store.ts";
import { installFakeBridge } from "../testing/fake-bridge.ts";
import { faceOf } from "./face-of.ts";

test("each agent has a face of its own, and keeps it when others come or go", () => {
  installFakeBridge();
  const facesOf = (ids: string) => {
    const agents = [...ids].map((id) => ({ id }) as AgentRecord);
    useAgentsStore.setState({ agents });
    return agents.map(({ id }) => faceOf(id));
  };
  const [ada, ben, cleo] = facesOf("abc");
  expect(new Set([ada, ben, cleo, ""]).size).toBe(4);
  // An empty list frees no face, which is why the next step finds the old ones.
  expect(facesOf("")).toEqual([]);
  expect(facesOf("ca")).toEqual([cleo, ada]);
  // Without "b" the second place is free, so "d" takes over that face.
  expect(facesOf("dac")).toEqual([ben, ada, cleo]);
  expect(new Set(facesOf("abcdefghijklmnopqrstuvwx")).size).toBe(24);
});
