// @vitest-environment happy-dom
import { cleanup, fireEvent, render, screen } from "@testing-library/react";
import { afterEach, expect, test } from "vitest";
import { ChatHistory } from "./chat-history.tsx";

afterEach(cleanup);

test("one page is loaded at a time, and a failure can be tried again", async () => {
  const loads: PromiseWithResolvers<"loaded" | "superseded">[] = [];
  const onLoadOlder = () => {
    const load = Promise.withResolvers<"loaded" | "superseded">();
    loads.push(load);
    return load.promise;
  };
  render(
    <ChatHistory nextCursor="c" online onLoadOlder={onLoadOlder} onLoadStart={() => {}}>
      rows
    </ChatHistory>,
  );
  const button = screen.getByRole("button", { name: "Load older messages" });
  button.click();
  button.click();
  expect(loads.length).toBe(1);

  loads[0]?.reject(new Error("offline"));
  expect(await screen.findByText("Could not load older messages. Try again.")).toBeTruthy();
  fireEvent.click(screen.getByRole("button", { name: "Retry loading older messages" }));
  expect(screen.queryByRole("alert")).toBeNull();
  loads[1]?.resolve("superseded");
  expect(
    await screen.findByText("Conversation updated while loading. Retry loading older messages."),
  ).toBeTruthy();
});
