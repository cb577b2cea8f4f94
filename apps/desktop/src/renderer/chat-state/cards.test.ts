import { describe, expect, it } from "vitest";
import type { MessageOrigin } from "../../shared/chat-frames.ts";
import type { MobileEffort } from "../../shared/conversations.ts";
import { composerKeyAction } from "./composer-keys.ts";
import { parseConnectCardInput } from "./connect-card.ts";
import { inputDeliveryPresentation } from "./delivery.ts";
import { clampEffortForDisplay } from "./effort.ts";
import {
  deriveQuestionCardState,
  formatQuestionAnswersText,
  parseQuestionCardInput,
  SKIP_QUESTIONS_TEXT,
} from "./question-card.ts";

describe("a question card", () => {
  const option = (label: string, more = {}) => ({ label, ...more });
  const question = (options: unknown[]) => ({ question: "Which?", options });

  it("puts recommended options first and leaves out what isn't text", () => {
    const options = [
      option("a"),
      option("b", { recommended: true }),
      option("c", { description: 3 }),
    ];
    expect(parseQuestionCardInput({ questions: [question(options)] })).toEqual([
      {
        question: "Which?",
        header: "",
        multiSelect: false,
        options: [
          { label: "b", description: "", recommended: true },
          { label: "a", description: "" },
          { label: "c", description: "" },
        ],
      },
    ]);
  });

  it.each([
    null,
    { questions: [] },
    { questions: Array(5).fill(question([option("a"), option("b")])) },
    { questions: [question([option("a")])] },
    { questions: [question([option("a"), { label: 1 }])] },
  ])("%#: stays an ordinary tool line when its input isn't one", (input) => {
    expect(parseQuestionCardInput(input)).toBeNull();
  });

  it("is decided by the user's next message, not by those of others", () => {
    const answers = [{ question: "Which?", selected: ["a"] }];
    const fromAgent = { text: "Hello", origin: "agent" as MessageOrigin };
    const state = (...later: Parameters<typeof deriveQuestionCardState>[1]) =>
      deriveQuestionCardState("call", later);
    expect(state(fromAgent)).toEqual({ kind: "pending" });
    expect(state(fromAgent, { text: SKIP_QUESTIONS_TEXT })).toMatchObject({ reason: "skipped" });
    expect(state({ text: "", questionAnswers: { toolCallId: "call", answers } })).toEqual({
      kind: "answered",
      answers,
    });
    expect(state({ text: "", questionAnswers: { toolCallId: "other", answers } })).toMatchObject({
      reason: "replied",
    });
  });

  it("words its answers", () => {
    const text = formatQuestionAnswersText([
      { question: "One?", selected: ["a", "b"], other: "  " },
      { question: "Two?", selected: ["c"], other: " or d " },
      { question: "Three?", selected: [], other: "e" },
    ]);
    expect(text).toBe("One?\n→ a, b\n\nTwo?\n→ c; or d\n\nThree?\n→ e");
  });
});

it("connects an account only where the service is certain", () => {
  const service = (id: string, capabilityId: string) => ({
    id,
    capabilityId,
    title: id,
    redirects: [],
  });
  const mail = service("mail", "email");
  const account = { id: "a1", serviceId: "mail", label: "Mine", status: "ready", allowed: [] };
  const snapshot = {
    services: [mail, service("cal-1", "calendar"), service("cal-2", "calendar")],
    accounts: [account],
  };
  const parse = (input: unknown) => parseConnectCardInput(input, snapshot);
  expect(parse({ accountId: "a1" })).toEqual({ service: mail, account });
  expect(parse({ capabilityId: "email" })).toEqual({ service: mail, account: null });
  expect(parse({ accountId: "gone", serviceId: "mail" })).toBeNull();
  expect(parse({ capabilityId: "calendar" })).toBeNull();
  expect(parse({})).toBeNull();
});

it.each([
  ["xhigh", ["low", "medium"], "medium"],
  ["low", ["high", "xhigh"], "high"],
  ["medium", ["low", "medium"], "medium"],
  ["unheard-of", ["medium", "high"], "medium"],
  ["max", ["medium", "max"], "max"],
  ["low", [], null],
] as const)("shows the effort %s of the levels %j as %s", (stored, levels, shown) => {
  expect(clampEffortForDisplay(stored, levels as readonly MobileEffort[])).toBe(shown);
});

it.each([
  ["steer", undefined, undefined, "Steered · Pending", false],
  ["steer", "delivered", undefined, "Steered", false],
  ["steer", "not_delivered", "auto", "Auto-steer · Not delivered", true],
  ["steer", "delivered", "auto", "Auto-steered", false],
  ["follow_up", undefined, undefined, "Follow Up · Delivered", false],
  ["follow_up", "not_delivered", undefined, "Follow Up · Not delivered", true],
  ["follow_up", "pending", "auto", "Auto-queued · Pending", false],
] as const)("%#: badges a %s that is %s", (kind, status, routedBy, label, alert) => {
  expect(inputDeliveryPresentation(kind, status, routedBy)).toMatchObject({ label, alert });
});

it("knows what a key does in the message box", () => {
  expect(composerKeyAction("Enter", true, true, false)).toBe("send");
  expect(composerKeyAction("Enter", true, false, true)).toBe("newline");
  expect(composerKeyAction("Enter", false, false, false)).toBe("newline");
  expect(composerKeyAction("Tab", true, false, true)).toBe("newline");
  expect(composerKeyAction("Escape", false, false, true)).toBe("focus");
});
