import type { SubagentTask } from "../steps.ts";
import type { Scenario } from "./scenario.ts";

const FILES: SubagentTask = {
  name: "Find the dates",
  type: "explorer",
  model: "openai/gpt-5-mini",
  description: "Find every place that formats a date.",
  steps: [
    {
      tool: {
        name: "grep",
        input: { pattern: "toString\\(\\)" },
        result: "src/a.ts:4:date.toString()\nsrc/b.ts:9:date.toString()",
        seconds: 3,
      },
    },
    {
      tool: { name: "read", input: { path: "src/a.ts" }, result: "4\tdate.toString()", seconds: 3 },
    },
    { say: "Two places format dates by hand." },
  ],
  report: "Two places format dates by hand:\n\n- `src/a.ts`\n- `src/b.ts`",
};

const LIBRARIES: SubagentTask = {
  name: "Compare libraries",
  type: "researcher",
  description: "Compare the date libraries that are still maintained.",
  oneShot: true,
  steps: [
    {
      tool: {
        name: "web_search",
        input: { query: "small date library" },
        result:
          "1. [Temporal](https://example.com/temporal)\n2. [Dates](https://example.com/dates)",
        seconds: 4,
      },
    },
    { say: "The platform's own functions are enough here." },
  ],
  report: "No library is needed: the platform's own functions are enough.",
};

export const working: readonly Scenario[] = [
  {
    command: "/subagents",
    about: "two sub-agents that work at the same time",
    steps: [
      { say: "I'll ask two others to look at it.\n\n" },
      { subagents: [FILES, LIBRARIES] },
      { say: "Both are back: two places to change, and no library is needed." },
    ],
  },
  {
    command: "/subagent-question",
    about: "a sub-agent that waits for an answer",
    steps: [
      {
        subagents: [
          {
            ...FILES,
            name: "Rename the branch",
            type: "worker",
            description: "Rename the branch after asking how.",
            steps: [
              { ask: { question: "What should the branch be called?" } },
              { say: "The branch is renamed." },
            ],
            report: "The branch has its new name.",
          },
        ],
      },
      { say: "The sub-agent got its answer and finished." },
    ],
  },
  {
    command: "/subagent-background",
    about: "a sub-agent that goes on after the reply has ended, and reports later",
    steps: [
      { subagents: [{ ...FILES, background: true }] },
      { say: "It's working in the background. I'll tell you when it's back." },
    ],
  },
  {
    command: "/subagent-nested",
    about: "a sub-agent with two sub-agents of its own",
    steps: [
      {
        subagents: [
          {
            name: "Plan the change",
            type: "planner",
            description: "Find out what the new date format takes.",
            steps: [
              { say: "Let me split this in two.\n\n" },
              { subagents: [FILES, LIBRARIES] },
              { say: "Two places to change, and no library." },
            ],
            report: "The change touches two files and needs no library.",
          },
        ],
      },
      { say: "That's the plan." },
    ],
  },
  {
    command: "/wait",
    takes: "<seconds>",
    about: "a reply that takes its time, to try Cancel, steering and follow-ups",
    steps: (seconds = 60) => [
      { say: `Let me think about it for ${seconds} seconds. ` },
      ...Array.from({ length: seconds }, () => ({ waitMs: 1000 })),
      { say: "Done." },
    ],
  },
  {
    command: "/notices",
    about: "lines of the HQ itself between the messages",
    steps: [
      { notice: { kind: "skill_learned", text: "Learned a skill: tidy dates" } },
      { notice: { kind: "agent_renamed", text: "Rob is now called Robin" } },
      { notice: { kind: "routine", text: "The routine “Morning mail” is on\nIt runs at 8:00" } },
      { say: "There are three notices in this chat now." },
    ],
  },
  {
    command: "/senders",
    about: "messages of other agents, a routine, a goal, a wake-up and a notification",
    steps: [
      { say: "Now others will write, one after another." },
      {
        arrive: [
          {
            origin: "agent",
            text: "Could you check the figures for March? The total looks too high to me.",
            detail: {
              fromAgentId: "0b3c8f1e-2f64-4e0f-9f0a-7d2f5f3f9a11",
              fromAgentName: "Ada",
              threadId: "thread-figures",
              messageId: "message-1",
            },
          },
          {
            origin: "routine",
            text: "Look for new mail and tell me only about urgent messages.",
            detail: { title: "Morning mail", scheduledFor: "2026-01-15T08:00:00.000Z" },
          },
          { origin: "goal", text: "Go on with the next check.", detail: { iteration: 3 } },
          { origin: "wake", text: "See whether the build is done.", detail: { note: "Build" } },
          { origin: "notification", text: "The sub-agent “Find the dates” has finished." },
        ],
      },
    ],
  },
  {
    command: "/browser",
    about: "an open browser to watch live, which is then handed to you; `/browser-close` ends it",
    steps: [
      {
        tool: {
          name: "browser_open",
          input: { url: "https://example.com/form" },
          result: "The page “An example form” is open.",
        },
      },
      { browser: "agent" },
      { say: "The browser is open. Watch it with “View browser”.\n\n" },
      {
        tool: {
          name: "browser_act",
          input: { action: "click", ref: "e12" },
          result: "Clicked.",
          seconds: 5,
        },
      },
      { browser: "user" },
      { say: "Please fill in the form yourself: the browser is yours now." },
    ],
  },
  {
    command: "/browser-close",
    about: "closes the browser",
    steps: [
      { tool: { name: "browser_close", input: {}, result: "Closed." } },
      { browser: "closed" },
      { say: "The browser is closed." },
    ],
  },
];
