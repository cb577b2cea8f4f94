// @vitest-environment happy-dom
import { act, cleanup, fireEvent, render, screen } from "@testing-library/react";
import { afterEach, expect, test } from "vitest";
import type { AgentRecord } from "../../../shared/agents.ts";
import { installFakeBridge } from "../../testing/fake-bridge.ts";
import { ChatWorkspacePicker } from "./workspace-picker.tsx";

afterEach(cleanup);

test.each([
  ["local", [["openPath", "/srv/site"]]],
  ["relay", []],
] as const)("the folder of a %s HQ is opened here: %j", async (mode, opened) => {
  const { calls } = installFakeBridge({
    gatewayConnectionGet: async () => ({
      profile: { mode },
      hasRemoteSecrets: true,
      health: "healthy",
    }),
    openPath: async () => {},
  });
  const agent = { id: "a1", config: { workspace: "/srv/site" } } as AgentRecord;
  await act(async () => render(<ChatWorkspacePicker agent={agent} />));
  fireEvent.keyDown(screen.getByRole("button"), { key: "Enter" });
  fireEvent.click(screen.getByRole("menuitem", { name: /^Open in Finder/ }));
  expect(calls.filter(([name]) => name === "openPath")).toEqual(opened);
});
