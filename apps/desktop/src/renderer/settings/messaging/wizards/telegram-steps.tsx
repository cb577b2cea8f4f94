import { Check } from "lucide-react";
import { useState } from "react";
import type { RoutingCondition, TelegramBot } from "../../../../shared/integrations.ts";
import { useIsShown } from "../../../asking/use-is-shown.ts";
import { useWrite } from "../../../asking/use-write.ts";
import { api } from "../../../lib/api.ts";
import { openWebAddress } from "../../../lib/web-address.ts";
import { Button } from "../../../ui/button.tsx";
import { TextField } from "../../../ui/field.tsx";
import { LinkButton } from "../../../ui/link-button.tsx";
import { commaList } from "../../../words/comma-list.ts";
import { EveryoneWarning } from "../everyone-warning.tsx";
import { buildCondition, IDS_PLACEHOLDER, idFault } from "../routing-rules.ts";
import { EXAMPLE_TOKEN, telegramLink } from "./telegram-guide.tsx";
import { ErrorLine, InfoBox, Instructions, WizardStep } from "./wizard-parts.tsx";

interface PasteTokenProps {
  token: string;
  onChange: (token: string) => void;
  onVerified: (bot: TelegramBot) => void;
  onBack: () => void;
}

export function PasteToken({ token, onChange, onVerified, onBack }: PasteTokenProps) {
  const { busy: verifying, failure: error, run, clear } = useWrite("The token was not verified");
  const isShown = useIsShown();

  const handleVerifyToken = () =>
    run(async () => {
      const bot = await api.channelsVerifyTelegramToken(token.trim());
      // After "Back" a late answer would move the wizard on from another step.
      if (isShown()) onVerified(bot);
    });

  const verify = (
    <Button
      type="submit"
      look="primary"
      busy={verifying}
      disabled={token.trim() === ""}
      onClick={handleVerifyToken}
    >
      {!verifying && <Check />}
      {verifying ? "Verifying…" : "Verify and continue"}
    </Button>
  );
  return (
    <WizardStep title="Paste your bot token" onBack={onBack} action={verify}>
      <p>Paste the token you copied from BotFather:</p>
      <TextField
        mono
        autoFocus
        type="password"
        autoComplete="off"
        label="Bot token"
        placeholder={EXAMPLE_TOKEN}
        error={error !== null && `Error: ${error}`}
        // The answer would be about another token than the one that stands here.
        readOnly={verifying}
        value={token}
        onChange={(event) => {
          onChange(event.target.value);
          clear();
        }}
      />
    </WizardStep>
  );
}

interface RestrictSendersProps {
  ids: string;
  connecting: boolean;
  failure: string | null;
  onChange: (ids: string) => void;
  onConnect: (condition: RoutingCondition) => void;
  onBack: () => void;
}

export function RestrictSenders(props: RestrictSendersProps) {
  const { ids, connecting, failure, onChange, onConnect, onBack } = props;
  const [isWarned, setWarned] = useState(false);
  const fault = idFault("telegram", ids);

  const connect = (
    <Button
      type="submit"
      look="primary"
      busy={connecting}
      disabled={commaList(ids).length === 0 || fault !== null}
      onClick={() => onConnect(buildCondition("sender", ids))}
    >
      {!connecting && <Check />}
      {connecting ? "Connecting…" : "Connect bot"}
    </Button>
  );
  return (
    <WizardStep
      title="Restrict who can message your bot"
      onBack={connecting ? undefined : onBack}
      action={connect}
    >
      <p>Add the Telegram user IDs of people allowed to message this bot.</p>
      <InfoBox title="How to find your Telegram user ID">
        <Instructions
          lines={[
            'Open Telegram and search for "@userinfobot"',
            "Start a chat with it and send any message",
            "It will reply with your user ID",
          ]}
        />
        <LinkButton onClick={() => openWebAddress(telegramLink("userinfobot"))}>
          Open @userinfobot in Telegram
        </LinkButton>
      </InfoBox>
      <TextField
        autoFocus
        label="Allowed user IDs (comma-separated)"
        placeholder={IDS_PLACEHOLDER}
        error={fault}
        readOnly={connecting}
        value={ids}
        onChange={(event) => {
          onChange(event.target.value);
          setWarned(false);
        }}
      />
      {isWarned ? (
        <EveryoneWarning
          connecting={connecting}
          onCancel={() => setWarned(false)}
          onConfirm={() => onConnect(buildCondition("default"))}
        >
          <p className="font-semibold">This bot will be publicly accessible</p>
          <p>Anyone who finds your bot on Telegram will be able to message your agent.</p>
        </EveryoneWarning>
      ) : (
        <Button
          wraps
          look="quiet"
          size="small"
          className="-ml-2 self-start text-start"
          onClick={() => setWarned(true)}
        >
          Skip — allow everyone to message this bot
        </Button>
      )}
      <ErrorLine>{failure}</ErrorLine>
    </WizardStep>
  );
}
