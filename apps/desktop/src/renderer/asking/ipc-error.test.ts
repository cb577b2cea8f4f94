import { expect, it } from "vitest";
import { api } from "../lib/api.ts";
import { installFakeBridge } from "../testing/fake-bridge.ts";
import { failureKind, ipcErrorMessage } from "./ipc-error.ts";

it("shows a thrown text, or the fallback", () => {
  expect([ipcErrorMessage("x"), ipcErrorMessage("x", ""), ipcErrorMessage(undefined, "y")]).toEqual(
    ["x", "", "y"],
  );
});

const apiError = { code: "not_found", error: "Gone", retryable: false } as const;

it("what the bridge tells of a failed request is an error again, also in a group", async () => {
  const told = { message: "Gone", kind: "nameTaken", apiError };
  installFakeBridge({
    agentsList: () => Promise.reject(told),
    plugins: { list: () => Promise.reject(told) } as never,
  });
  for (const call of [api.agentsList, api.plugins.list]) {
    const failure: unknown = await call().catch((error: unknown) => error);
    expect([ipcErrorMessage(failure), failureKind(failure)]).toEqual(["Gone", "nameTaken"]);
    expect(failure).toMatchObject({ apiError });
  }
});

it("passes on what the bridge itself failed for", async () => {
  const broken = new Error("No handler");
  installFakeBridge({ agentsList: () => Promise.reject(broken) });
  await expect(api.agentsList()).rejects.toBe(broken);
});
