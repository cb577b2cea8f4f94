// @vitest-environment happy-dom
import { cleanup, render, screen } from "@testing-library/react";
import { afterEach, expect, test } from "vitest";
import { installFakeBridge } from "../../testing/fake-bridge.ts";
import { MemoryList } from "./memory-list.tsx";

afterEach(cleanup);

test("every memory is listed, also of a type that only a newer HQ knows", () => {
  installFakeBridge({});
  const memories = ["habit", "user", "habit"].map((type, at) => ({
    ...{ name: `m${at}`, description: "", type, source: "", updatedAt: "" },
  }));
  const never = async () => {};
  render(<MemoryList agentId="a1" memories={memories} onEdit={never} onDelete={never} />);
  const headings = screen.getAllByRole("heading").map(({ textContent }) => textContent);
  expect(headings).toEqual(["User (1)", "habit (2)"]);
});
