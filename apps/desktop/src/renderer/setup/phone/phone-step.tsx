import { type ReactNode, useEffect, useEffectEvent, useRef, useState } from "react";
import { FIRST_PHONE_PAUSED_MESSAGE } from "../../../shared/phones.ts";
import { PhoneOfferPanel } from "../../connection/phone-offer-panel.tsx";
import { TrustedPhoneUnknown, useTrustedPhone } from "../../connection/trusted-phone.tsx";
import { track } from "../../lib/usage.ts";
import { Button } from "../../ui/button.tsx";
import { Card } from "../../ui/card.tsx";
import { HqAtNight } from "../../ui/pixel-scenes.tsx";
import { Screen, ScreenHeading } from "../../ui/screen.tsx";
import { localClock } from "../../words/times.ts";
import type { StepEnd } from "../setup-steps.ts";
import { InstallApp } from "./install-app.tsx";
import { type ConnectedPhone, usePhonePairing } from "./use-phone-pairing.ts";

const AUTO_ADVANCE_MS = 3000;

/** Brings the user's phone to the account and this HQ, or is skipped. */
export function PhoneStep({ onEnd }: { onEnd: (how: StepEnd) => void }) {
  const phone = usePhonePairing();
  const trusted = useTrustedPhone();
  const [offer, setOffer] = useState<"open" | "paused" | "phone-added">("open");
  const hasMovedOn = useRef(false);

  const moveOn = (result: "ok" | "skipped") => {
    if (hasMovedOn.current) return;
    hasMovedOn.current = true;
    track("setup_step", { step: "phone", result });
    onEnd(result === "ok" ? "done" : "skipped");
  };
  const skip = () => moveOn("skipped");

  if (phone) return <Connected phone={phone} onContinue={() => moveOn("ok")} />;
  if (trusted.state === "some") return <InstallApp onSkip={skip} />;
  if (offer === "paused") {
    return (
      <Outcome title="Add your iPhone" onContinue={skip}>
        {FIRST_PHONE_PAUSED_MESSAGE}
      </Outcome>
    );
  }

  const wayOn =
    offer === "phone-added" ? (
      <Button look="primary" onClick={() => moveOn("ok")}>
        Continue
      </Button>
    ) : (
      <Button onClick={skip}>Skip for now</Button>
    );
  return (
    <Screen wide>
      <ScreenHeading title="Add your phone" />
      <Card className="p-5">
        {trusted.state === "none" ? (
          <PhoneOfferPanel
            onUnavailable={() => setOffer("paused")}
            onPhoneAdded={() => setOffer("phone-added")}
          >
            {wayOn}
          </PhoneOfferPanel>
        ) : (
          <div className="flex flex-col gap-4">
            <TrustedPhoneUnknown {...trusted} />
            <div className="flex justify-end">{wayOn}</div>
          </div>
        )}
      </Card>
    </Screen>
  );
}

function Connected({ phone, onContinue }: { phone: ConnectedPhone; onContinue: () => void }) {
  const advance = useEffectEvent(onContinue);
  useEffect(() => {
    const timer = setTimeout(() => advance(), AUTO_ADVANCE_MS);
    return () => clearTimeout(timer);
  }, []);
  return (
    <Outcome title="Your iPhone is connected" onContinue={onContinue}>
      {phone.label} joined at {localClock(phone.connectedAt)}. You can add more phones later in
      Settings &gt; Devices.
    </Outcome>
  );
}

function Outcome(props: { title: string; children: ReactNode; onContinue: () => void }) {
  return (
    <Screen>
      <HqAtNight />
      <ScreenHeading title={props.title}>{props.children}</ScreenHeading>
      <Button look="primary" size="large" onClick={props.onContinue}>
        Continue
      </Button>
    </Screen>
  );
}
