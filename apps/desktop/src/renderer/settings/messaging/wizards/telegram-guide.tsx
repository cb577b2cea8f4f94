import { Link } from "@tanstack/react-router";
import { ArrowLeft, ExternalLink } from "lucide-react";
import type { ReactNode } from "react";
import { openWebAddress } from "../../../lib/web-address.ts";
import { Button, buttonClass } from "../../../ui/button.tsx";
import { choiceClass } from "../../../ui/choice.ts";
import { cx } from "../../../ui/cx.ts";
import { InfoBox, Instructions, StepHeading } from "./wizard-parts.tsx";

/** In two pieces, because scanners for secrets take the whole for a real token. */
export const EXAMPLE_TOKEN = ["847362915", "QpLmZr8NvXc2WbTyHs6KdGfJe4UiOaRwBn"].join(":");

export const telegramLink = (account: string) => `https://t.me/${encodeURIComponent(account)}`;

const WITH_A_TOKEN = [
  "paste-token",
  "name-connection",
  "choose-assistant",
  "setup-whitelist",
  "done",
] as const;
const FROM_BOTFATHER = ["open-botfather", "create-bot", "copy-token", ...WITH_A_TOKEN] as const;

export const PATH_STEPS = {
  new: ["what-is-telegram", "what-is-bot", ...FROM_BOTFATHER],
  know: FROM_BOTFATHER,
  token: WITH_A_TOKEN,
} as const;

export type Path = keyof typeof PATH_STEPS;

const PATHS = [
  {
    path: "new",
    title: "I'm new to Telegram",
    hint: "We'll explain everything and guide you step by step",
  },
  {
    path: "know",
    title: "I know Telegram — help me create a bot",
    hint: "Skip the basics, start with BotFather",
  },
  {
    path: "token",
    title: "I already have a bot token",
    hint: "Go straight to connecting your existing bot",
  },
] as const;

interface ChoosePathProps {
  onChoose: (path: Path) => void;
  onCancel: () => void;
}

export function ChoosePath({ onChoose, onCancel }: ChoosePathProps) {
  return (
    <>
      <StepHeading>Connect Telegram</StepHeading>
      <p>By connecting Telegram, you or others can send messages to your agents.</p>
      <div className="flex flex-col gap-2">
        {PATHS.map(({ path, title, hint }) => (
          <button
            key={path}
            type="button"
            className={cx(choiceClass, "px-4 py-3")}
            onClick={() => onChoose(path)}
          >
            <strong className="block">{title}</strong>
            <span className="text-ink-muted text-ui">{hint}</span>
          </button>
        ))}
      </div>
      <Link
        to="/settings/messaging-apps"
        className={cx(buttonClass("quiet"), "-ml-2 self-start")}
        onClick={onCancel}
      >
        <ArrowLeft />
        Cancel
      </Link>
    </>
  );
}

type GuideStep = Exclude<(typeof PATH_STEPS.new)[number], (typeof WITH_A_TOKEN)[number]>;

/** The steps that only explain. */
export const GUIDE: Record<GuideStep, { title: string; nextLabel?: string; children: ReactNode }> =
  {
    "what-is-telegram": {
      title: "What is Telegram?",
      children: (
        <>
          <p>
            <strong>Telegram</strong> is a free messaging app — similar to WhatsApp or iMessage —
            that works on your phone and computer.
          </p>
          <p>
            By connecting Telegram, you or others can send messages to your agents by simply opening
            a chat — just like texting a friend.
          </p>
          <p>Don't worry if you're not familiar with it — we'll guide you through every step.</p>
        </>
      ),
    },
    "what-is-bot": {
      title: "What is a Telegram Bot?",
      children: (
        <>
          <p>
            A <strong>Bot</strong> is a special Telegram account that your AI assistant uses to
            receive messages — think of it like a virtual phone number just for your assistant.
          </p>
          <p>
            When someone opens your bot's chat and sends a message, your AI assistant will read it
            and reply — automatically.
          </p>
          <InfoBox title="Good to know:">
            <p>• Your bot gets its own unique name (ending in "bot")</p>
            <p>• You control who can message it</p>
            <p>• You can disable or delete it at any time</p>
          </InfoBox>
        </>
      ),
    },
    "open-botfather": {
      title: "Open BotFather",
      nextLabel: "I've opened BotFather",
      children: (
        <>
          <p>
            Telegram has an official tool called <strong>BotFather</strong> for creating bots.
          </p>
          <Instructions
            lines={[
              "Open Telegram on your phone or computer",
              "In the search bar at the top, type: BotFather",
              "Tap the result that has a blue checkmark",
              'Tap the blue "START" button at the bottom',
            ]}
          />
          <Button
            wraps
            className="self-start"
            onClick={() => openWebAddress(telegramLink("BotFather"))}
          >
            <ExternalLink />
            Open BotFather in browser
          </Button>
        </>
      ),
    },
    "create-bot": {
      title: "Create your bot",
      nextLabel: "I've created my bot",
      children: (
        <>
          <p>Inside BotFather, follow these steps:</p>
          <Instructions
            lines={[
              "/newbot and press Send",
              'BotFather asks for a name — e.g. "My Assistant"',
              'BotFather asks for a username ending in "bot"',
              "BotFather will confirm your bot is created",
            ]}
          />
        </>
      ),
    },
    "copy-token": {
      title: "Copy your bot token",
      nextLabel: "I've copied the token",
      children: (
        <>
          <p>
            After creating your bot, BotFather shows you a <strong>token</strong>. Copy it.
          </p>
          <InfoBox title="Keep this code private">
            <p>The token looks like:</p>
            <code className="wrap-anywhere font-mono text-ink">{EXAMPLE_TOKEN}</code>
          </InfoBox>
        </>
      ),
    },
  };
