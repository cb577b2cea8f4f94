import { QUESTION_TOOL } from "../../store/conversation-store.ts";
import type { Scenario } from "./scenario.ts";

export const asking: readonly Scenario[] = [
  {
    command: "/question",
    about: "a card with questions and options",
    steps: [
      { say: "Before I go on, I need you to decide two things." },
      {
        tool: {
          name: QUESTION_TOOL,
          input: {
            questions: [
              {
                header: "Format",
                question: "Which format should the report have?",
                options: [
                  { label: "A table", description: "Easy to compare" },
                  { label: "A text", description: "Easy to read", recommended: true },
                ],
              },
              {
                header: "Parts",
                question: "What belongs in it?",
                multiSelect: true,
                options: [
                  { label: "Costs" },
                  { label: "Dates" },
                  { label: "Risks", description: "Only the three largest" },
                ],
              },
            ],
          },
          result: "The questions were shown to the user.",
          seconds: 0.1,
        },
      },
    ],
  },
  {
    command: "/ask",
    about: "a question that the running reply waits for, with options and then without",
    steps: [
      { ask: { question: "Which branch should I use?", options: ["main", "develop"] } },
      { ask: { question: "And what is the release called?" } },
      { say: "Thank you, that is all I need." },
    ],
  },
];
