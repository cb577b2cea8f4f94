import { useNavigate } from "@tanstack/react-router";
import { Check } from "lucide-react";
import { removeCredential } from "../../../hq-state/credentials.ts";
import { api } from "../../../lib/api.ts";
import { Button } from "../../../ui/button.tsx";
import { EveryoneWarning } from "../everyone-warning.tsx";
import { firstRule } from "../routing-rules.ts";
import { AgentChoice } from "./agent-choice.tsx";
import { NameConnection, useConnectionName } from "./name-connection.tsx";
import { PairingCode } from "./pairing-code.tsx";
import { createWizardForm, useWizard } from "./use-wizard.ts";
import { DoneLink, ErrorLine, InfoBox, Success, WizardPage, WizardStep } from "./wizard-parts.tsx";

const STEPS = ["intro", "scan-qr", "name-connection", "choose-assistant", "done"] as const;

const whatsApp = createWizardForm(() => ({
  pairingId: crypto.randomUUID().slice(0, 8),
  isLinked: false,
  /** The agent whom everyone may reach. */
  openedId: null as string | null,
}));
const edit = whatsApp.useForm.setState;

/**
 * The keys that the phone gave open a private account. What can't be removed now is removed once the
 * application has been started anew.
 */
async function removeKeys({ pairingId }: { pairingId: string }): Promise<void> {
  const names = await api.credentialsList();
  const own = names.filter((name) => name.startsWith(`whatsapp-auth:${pairingId}:`));
  await Promise.all(own.map(removeCredential));
}

export function NewWhatsAppWizard() {
  const wizard = useWizard(whatsApp, ["WhatsApp", "connected"]);
  const { index, pairingId, isLinked, agentId, openedId } = wizard;
  const connection = useConnectionName(wizard.name, "My WhatsApp");
  const busy = wizard.phase === "connecting";

  const step = STEPS[index];
  const next = () => edit({ index: index + 1 });
  const back = () => edit({ index: index - 1 });

  function handleSave() {
    if (!agentId) return;
    wizard.connect({
      name: connection.name,
      adapter: "whatsapp",
      whatsappPairingId: pairingId,
      globalDenyList: [],
      routing: [firstRule({ type: "default" }, agentId)],
    });
  }

  const connect = (
    <Button autoFocus look="primary" busy={busy} onClick={handleSave}>
      {!busy && <Check />}
      {busy ? "Connecting…" : "Connect WhatsApp"}
    </Button>
  );
  return (
    <WizardPage app="whatsapp" steps={STEPS} index={index}>
      {step === "intro" && <Intro onNext={next} />}
      {step === "scan-qr" && (
        <WizardStep title="Scan the QR code" onBack={back} onNext={isLinked ? next : undefined}>
          {isLinked ? (
            <Success title="WhatsApp linked!">
              <p>Click Continue to name this connection.</p>
            </Success>
          ) : (
            <>
              <p>
                Open WhatsApp on your phone →{" "}
                <strong>Settings → Linked Devices → Link a Device</strong> → scan the code below.
              </p>
              <PairingCode
                pairingId={pairingId}
                onLinked={() => edit({ isLinked: true, index: index + 1 })}
              />
            </>
          )}
        </WizardStep>
      )}
      {step === "name-connection" && (
        <NameConnection
          connection={connection}
          label="Connection Name"
          placeholder={'e.g. "Personal WhatsApp"'}
          onChange={(name) => edit({ name })}
          onNext={next}
          onBack={back}
        >
          <p>Give this connection a name so you can recognise it later.</p>
        </NameConnection>
      )}
      {step === "choose-assistant" && (
        <WizardStep
          title="Choose your assistant"
          onBack={busy ? undefined : back}
          action={agentId && agentId === openedId && connect}
        >
          <p>Which AI assistant should handle WhatsApp messages?</p>
          <AgentChoice
            chosen={agentId}
            hasLost={wizard.hasLostAgent}
            onChoose={(id) => busy || edit({ agentId: id })}
          />
          {agentId && agentId !== openedId && (
            <EveryoneWarning
              onCancel={() => edit({ agentId: null })}
              onConfirm={() => edit({ openedId: agentId })}
            >
              <p className="font-semibold">Everyone who writes to you will reach this agent</p>
              <p>
                Anyone who has your number will be able to message it, and it can use all its tools
                to answer, even a shell if it has one.
              </p>
            </EveryoneWarning>
          )}
          <ErrorLine>{wizard.failure}</ErrorLine>
        </WizardStep>
      )}
      {step === "done" && (
        <Success title="WhatsApp connected!">
          <p>Your assistant will now receive and reply to WhatsApp messages.</p>
          <DoneLink />
        </Success>
      )}
    </WizardPage>
  );
}

function Intro({ onNext }: { onNext: () => void }) {
  const navigate = useNavigate();
  return (
    <WizardStep
      title="Connect WhatsApp"
      backLabel="Cancel"
      onBack={() => {
        removeKeys(whatsApp.useForm.getState()).catch((error: unknown) =>
          console.warn("[settings] the keys of a cancelled pairing stay for now:", error),
        );
        whatsApp.forget();
        void navigate({ to: "/settings/messaging-apps" });
      }}
      onNext={onNext}
    >
      <p>
        Link your personal WhatsApp account so your AI assistant can receive and reply to messages.
      </p>
      <p>
        This uses WhatsApp's <strong>Linked Devices</strong> feature.
      </p>
      <InfoBox title="What you'll need:">
        <p>• WhatsApp installed on your phone</p>
        <p>• Your phone nearby to scan a QR code</p>
      </InfoBox>
    </WizardStep>
  );
}
