// @vitest-environment happy-dom
import { fireEvent, render, screen } from "@testing-library/react";
import { expect, test } from "vitest";
import { useUndoToastStore } from "../../lib/undo-toast-store.ts";
import { installFakeBridge } from "../../testing/fake-bridge.ts";
import { TooltipProvider } from "../../ui/tooltip.tsx";
import { AgentDefaultsSettings } from "./agent-defaults-settings.tsx";

test("a chain that can't be saved after its page was left is told in a toast", async () => {
  installFakeBridge({
    modelsList: async () => ({ models: [] }) as never,
    settingsGet: async () => ({ defaultModel: "a", defaultFallbackModels: ["b"] }),
    settingsSet: () => Promise.reject(new Error("Disk full")),
  });
  const page = render(<AgentDefaultsSettings />, { wrapper: TooltipProvider });
  fireEvent.click(await screen.findByRole("button", { name: "Remove fallback" }));
  page.unmount();
  await expect
    .poll(() => useUndoToastStore.getState().toast?.message)
    .toBe("Could not save the default model chain. Try again.");
});
