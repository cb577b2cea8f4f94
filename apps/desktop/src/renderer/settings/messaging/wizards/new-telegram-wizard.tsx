import { ExternalLink } from "lucide-react";
import type { RoutingCondition, TelegramBot } from "../../../../shared/integrations.ts";
import { openWebAddress } from "../../../lib/web-address.ts";
import { Button } from "../../../ui/button.tsx";
import { Notice } from "../../../ui/notice.tsx";
import { firstRule } from "../routing-rules.ts";
import { AgentChoice } from "./agent-choice.tsx";
import { NameConnection, useConnectionName } from "./name-connection.tsx";
import { ChoosePath, GUIDE, PATH_STEPS, type Path, telegramLink } from "./telegram-guide.tsx";
import { PasteToken, RestrictSenders } from "./telegram-steps.tsx";
import { createWizardForm, useWizard } from "./use-wizard.ts";
import { DoneLink, Success, WizardPage, WizardStep } from "./wizard-parts.tsx";

const telegram = createWizardForm(() => ({
  path: null as Path | null,
  token: "",
  bot: null as TelegramBot | null,
  allowedIds: "",
}));
const edit = telegram.useForm.setState;

export function NewTelegramWizard() {
  const wizard = useWizard(telegram, ["Telegram", "connected"]);
  const { index, path, token, bot, allowedIds, agentId } = wizard;
  const connection = useConnectionName(wizard.name, `${bot?.firstName}'s Bot`);

  const steps = path ? PATH_STEPS[path] : [];
  const step = steps[index] ?? "choose-path";
  const next = () => edit({ index: index + 1 });
  const back = () => edit(index === 0 ? { path: null } : { index: index - 1 });

  function connect(condition: RoutingCondition) {
    // The agent was stopped since it was chosen.
    if (!agentId || !bot) return back();
    wizard.connect({
      name: connection.name,
      adapter: "telegram",
      token: token.trim(),
      globalDenyList: [],
      routing: [firstRule(condition, agentId)],
    });
  }

  function drawStep() {
    switch (step) {
      case "choose-path":
        return <ChoosePath onChoose={(path) => edit({ path })} onCancel={telegram.forget} />;
      case "paste-token":
        return (
          <PasteToken
            token={token}
            onChange={(token) => edit({ token })}
            onVerified={(bot) => edit({ bot, name: null, index: index + 1 })}
            onBack={back}
          />
        );
      case "name-connection":
        return (
          <NameConnection
            connection={connection}
            label="Connection name"
            placeholder={'e.g. "Customer Support Bot"'}
            onChange={(name) => edit({ name })}
            onNext={next}
            onBack={back}
          >
            <Notice tone="good" role="status">
              <span className="block font-semibold">Bot verified!</span>@{bot?.username} ·{" "}
              {bot?.firstName}
            </Notice>
            <p>Give this connection a friendly name.</p>
          </NameConnection>
        );
      case "choose-assistant":
        return (
          <WizardStep
            title="Choose your assistant"
            onBack={back}
            onNext={agentId ? next : undefined}
          >
            <p>Which AI assistant should handle messages sent to this bot?</p>
            <AgentChoice
              chosen={agentId}
              hasLost={wizard.hasLostAgent}
              onChoose={(agentId) => edit({ agentId })}
            />
          </WizardStep>
        );
      case "setup-whitelist":
        return (
          <RestrictSenders
            ids={allowedIds}
            connecting={wizard.phase === "connecting"}
            failure={wizard.failure}
            onChange={(allowedIds) => edit({ allowedIds })}
            onConnect={connect}
            onBack={back}
          />
        );
      case "done":
        return bot && <AllSet username={bot.username} />;
      default:
        return <WizardStep {...GUIDE[step]} onNext={next} onBack={back} />;
    }
  }

  return (
    <WizardPage app="telegram" steps={steps} index={index}>
      {drawStep()}
    </WizardPage>
  );
}

function AllSet({ username }: { username: string }) {
  const link = telegramLink(username);
  return (
    <Success title="You're all set!">
      <p>
        Your Telegram bot <strong>@{username}</strong> is now connected.
      </p>
      <Button className="max-w-full" onClick={() => openWebAddress(link)}>
        <ExternalLink />
        <span className="truncate">{link}</span>
      </Button>
      <DoneLink />
    </Success>
  );
}
