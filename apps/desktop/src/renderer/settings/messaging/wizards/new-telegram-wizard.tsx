import { ExternalLink } from "lucide-react";
import { useEffect, useState } from "react";
import type { RoutingCondition } from "../../../../shared/integrations.ts";
import { useAgentsStore } from "../../../hq-state/agents-store.ts";
import { useChannelsStore } from "../../../hq-state/channels-store.ts";
import { openWebAddress } from "../../../lib/web-address.ts";
import { Button } from "../../../ui/button.tsx";
import { Notice } from "../../../ui/notice.tsx";
import { firstRule } from "../routing-rules.ts";
import { AgentChoice } from "./agent-choice.tsx";
import { NameConnection, useConnectionName } from "./name-connection.tsx";
import { ChoosePath, GUIDE, PATH_STEPS, type Path, telegramLink } from "./telegram-guide.tsx";
import { type CheckedBot, PasteToken, RestrictSenders } from "./telegram-steps.tsx";
import { DoneLink, Success, WizardPage, WizardStep } from "./wizard-parts.tsx";

export function NewTelegramWizard() {
  const loadAgents = useAgentsStore((store) => store.loadAgents);
  const createChannel = useChannelsStore((store) => store.createChannel);
  const [index, setIndex] = useState(0);
  const [path, setPath] = useState<Path | null>(null);
  const [token, setToken] = useState("");
  const [bot, setBot] = useState<CheckedBot | null>(null);
  const connection = useConnectionName(`${bot?.firstName}'s Bot`);
  const [allowedIds, setAllowedIds] = useState("");
  const [agentId, setAgentId] = useState<string | null>(null);
  useEffect(() => void loadAgents(), [loadAgents]);

  const steps = path ? PATH_STEPS[path] : [];
  const step = steps[index] ?? "choose-path";
  const next = () => setIndex(index + 1);
  const back = () => (index === 0 ? setPath(null) : setIndex(index - 1));

  function takeBot(checked: CheckedBot) {
    setBot(checked);
    connection.setName(null);
    next();
  }

  async function handleSave(condition: RoutingCondition) {
    if (!agentId || !bot) return;
    const routing = [firstRule(condition, agentId)];
    await createChannel({
      name: connection.name,
      adapter: "telegram",
      token: bot.token,
      globalDenyList: [],
      routing,
    });
  }

  function drawStep() {
    switch (step) {
      case "choose-path":
        return <ChoosePath onChoose={setPath} />;
      case "paste-token":
        return <PasteToken token={token} onChange={setToken} onVerified={takeBot} onBack={back} />;
      case "name-connection":
        return (
          <NameConnection
            connection={connection}
            label="Connection name"
            placeholder={'e.g. "Customer Support Bot"'}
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
            <AgentChoice chosen={agentId} onChoose={setAgentId} />
          </WizardStep>
        );
      case "setup-whitelist":
        return (
          <RestrictSenders
            ids={allowedIds}
            onChange={setAllowedIds}
            onSave={handleSave}
            onSaved={next}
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
