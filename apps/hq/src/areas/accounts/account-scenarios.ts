import { randomUUID } from "node:crypto";
import type { Scene, Step } from "../../agent/steps.ts";
import type { Area, HqCore } from "../area.ts";
import { openTitledChat } from "../titled-chat.ts";
import {
  type Account,
  type AccountBook,
  type Action,
  addressFor,
  inMinutes,
} from "./account-book.ts";

type Wish = Pick<Action, "title" | "effect" | "fields" | "rewrite"> & {
  readonly serviceId: string;
};

const mail = (day: string) => [
  { label: "To", value: "ada@example.com" },
  { label: "Subject", value: "Our next meeting" },
  { label: "Message", value: `Hello Ada,\n\nwould ${day} at ten suit you?\n\nKind regards` },
];

const SEND: Wish = {
  serviceId: "postbox",
  title: "Send an email to Ada",
  effect: "send",
  fields: mail("Tuesday"),
};

const DELETE: Wish = {
  serviceId: "daybook",
  title: "Delete the weekly review",
  effect: "delete",
  fields: [
    { label: "Event", value: "Weekly review" },
    { label: "When", value: "Friday, 15:00 to 16:00" },
  ],
};

/** What agents do with accounts, and what befalls accounts at their providers. */
export function accountScenarios(
  core: HqCore,
  { accounts, actions }: AccountBook,
): Pick<Area, "scenarios" | "furnish"> {
  const accountAt = (serviceId: string, label: string): Account =>
    accounts.all().find((one) => one.serviceId === serviceId && one.label === label) ??
    accounts.put({
      id: randomUUID(),
      serviceId,
      label,
      address: addressFor({ serviceId, label }),
      status: "connected",
    });

  const working = (serviceId?: string) =>
    accounts
      .all()
      .find((one) => one.status === "connected" && one.serviceId === (serviceId ?? one.serviceId));

  const hold = ({ serviceId, ...wish }: Wish): Step => ({
    act: ({ agentId, conversationId }: Scene) => {
      const { id, toolCallId } = actions.put({
        ...wish,
        id: randomUUID(),
        accountId: (working(serviceId) ?? accountAt(serviceId, "Office")).id,
        toolCallId: `call-${randomUUID()}`,
        agentId,
        agentName: core.agents.get(agentId).name,
        conversationId,
        status: "pending",
        createdAt: new Date().toISOString(),
        expiresAt: inMinutes(30),
      });
      const name = `${serviceId}_${wish.effect}`;
      return [
        { say: "It's ready. Please check it first.\n\n" },
        { tool: { id: toolCallId, name, input: { action: id }, result: "Held for the user." } },
      ];
    },
  });

  const askToConnect = (input: Record<string, string>): Step => ({
    tool: { name: "connect_account", input, result: "The user was asked to sign in." },
  });

  const expire = (choose: () => Account): Step => ({
    act: ({ agentId, conversationId }) => {
      const noticed = { agentId, conversationId, at: new Date().toISOString() };
      const { id, label } = accounts.put({ ...choose(), status: "needs_reauth", noticed });
      return [
        { say: `The sign-in for “${label}” has expired.\n\n` },
        askToConnect({ accountId: id }),
      ];
    },
  });

  const trouble = () => {
    accounts.put({ ...accountAt("postbox", "Club"), status: "unreachable" });
    accounts.put({ ...accountAt("postbox", "School"), status: "blocked" });
    return [{ say: "Two mail accounts are in trouble: see Settings > Connectors." }];
  };

  return {
    scenarios: [
      {
        command: "/connect",
        about: "the card that connects a mail account",
        steps: [
          { say: "For that I need access to your mail.\n\n" },
          askToConnect({ capabilityId: "email" }),
        ],
      },
      { command: "/held-send", about: "an email that waits for your answer", steps: [hold(SEND)] },
      {
        command: "/held-changing",
        about: "the same, but its text changes just before your first answer",
        steps: [hold({ ...SEND, rewrite: mail("Thursday") })],
      },
      {
        command: "/held-delete",
        about: "a deletion that waits for your answer",
        steps: [hold(DELETE)],
      },
      {
        command: "/account-expired",
        about: "an account that needs a new sign-in",
        steps: [expire(() => working() ?? accountAt("postbox", "Office"))],
      },
      {
        command: "/account-trouble",
        about: "a blocked account, and one whose provider doesn't answer",
        steps: [{ act: trouble }],
      },
    ],
    furnish([, , juno]) {
      const ask = (title: string, text: string, step: Step) =>
        core.startRun(openTitledChat(core, juno.id, title), { text }, [step]);
      ask("A date with Ada", "Ask Ada for a date next week.", hold(SEND));
      ask(
        "The family calendar",
        "What is on this weekend?",
        expire(() => accountAt("daybook", "Family")),
      );
    },
  };
}
