import { useState } from "react";
import type { ControlPlaneStatus } from "../../../shared/account.ts";
import { FIRST_PHONE_PAUSED_MESSAGE } from "../../../shared/phones.ts";
import { PhoneOfferPanel } from "../../connection/phone-offer-panel.tsx";
import { TrustedPhoneUnknown, useTrustedPhone } from "../../connection/trusted-phone.tsx";
import { Button } from "../../ui/button.tsx";
import { Platform } from "./platform.tsx";

const NAME = "iPhone and iPad";
const JUST_SIGN_IN =
  "sign in to the orvanta app with the same orvanta account, then choose this HQ. No QR code needed.";

/** These phones find the HQ through the account. Only the account's first one needs a code. */
export function IphonePairing({ status }: { status: ControlPlaneStatus | undefined }) {
  if (status?.enrolled && status.signedIn) return <ByAccount />;
  return <Platform name={NAME} advice={status ? JUST_SIGN_IN : null} />;
}

function ByAccount() {
  const trusted = useTrustedPhone();
  const [offer, setOffer] = useState<"closed" | "open" | "unavailable">("closed");
  const [isAdded, setAdded] = useState(false);

  if (trusted.state === "reading" || trusted.state === "failed") {
    return (
      <Platform name={NAME} advice={null} stage={offer}>
        <TrustedPhoneUnknown {...trusted} />
      </Platform>
    );
  }

  const needsPhone = trusted.state === "none" && !isAdded;
  const howToAdd =
    offer === "unavailable"
      ? FIRST_PHONE_PAUSED_MESSAGE
      : "select Add your phone, then scan the code in the orvanta app.";
  return (
    <Platform
      name={NAME}
      advice={needsPhone ? howToAdd : JUST_SIGN_IN}
      stage={offer}
      action={
        needsPhone &&
        offer === "closed" && (
          <Button look="primary" onClick={() => setOffer("open")}>
            Add your phone
          </Button>
        )
      }
    >
      {offer === "open" && (
        <section aria-label="Add your phone">
          <PhoneOfferPanel
            onUnavailable={() => setOffer("unavailable")}
            onPhoneAdded={() => setAdded(true)}
          >
            <Button onClick={() => setOffer("closed")}>Close</Button>
          </PhoneOfferPanel>
        </section>
      )}
    </Platform>
  );
}
