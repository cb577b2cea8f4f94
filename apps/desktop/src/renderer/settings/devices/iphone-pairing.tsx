/*
 * Draws the iPhone and iPad row of the pairing card. Until the HQ is enrolled and signed in there
 * is only advice; after that `ByAccount` looks up whether the account has a trusted phone and
 * offers a code only if it has none. The offer goes from closed to open and back, or to
 * unavailable, which takes both panel and button away.
 */
import { useState } from "react";
import type { ControlPlaneStatus } from "../../../shared/account.ts";
import { FIRST_PHONE_PAUSED_MESSAGE } from "../../../shared/phones.ts";
import { tellLateChange } from "../../asking/late-changes.ts";
import { PhoneOfferPanel } from "../../connection/phone-offer-panel.tsx";
import { TrustedPhoneUnknown, useTrustedPhone } from "../../connection/trusted-phone.tsx";
import { useIsRemoteHq } from "../../hq-state/use-hq-capability.ts";
import { Button } from "../../ui/button.tsx";
import { Platform } from "./platform.tsx";

const NAME = "iPhone and iPad";
const JUST_SIGN_IN =
  "sign in to the orvanta app with the same orvanta account, then choose this HQ. No QR code needed.";

/** These phones find the HQ through the account. Only the account's first one needs a code. */
export function IphonePairing({ status }: { status: ControlPlaneStatus | undefined }) {
  if (status?.enrolled && status.signedIn) return <ByAccount />;
  // An unread status gives no advice at all, an HQ that is not enrolled gets the sentence with
  // "after setup" in front, and one that is merely signed out gets it plain.
  const advice = status?.enrolled ? JUST_SIGN_IN : `after setup, ${JUST_SIGN_IN}`;
  return <Platform name={NAME} advice={status ? advice : null} />;
}

function ByAccount() {
  const trusted = useTrustedPhone();
  // The code comes from the HQ in use, and has to be that of this account.
  const isElsewhere = useIsRemoteHq();
  const [offer, setOffer] = useState<"closed" | "open" | "unavailable">("closed");
  // Switches the advice at once, without waiting for the trusted phone to be read again.
  const [isAdded, setAdded] = useState(false);

  if (trusted.state === "reading" || trusted.state === "failed") {
    return (
      <Platform name={NAME} advice={null} stage={offer}>
        <TrustedPhoneUnknown {...trusted} />
      </Platform>
    );
  }

  const needsPhone = trusted.state === "none" && !isAdded;
  // The remote HQ is checked first, so its advice wins over the message that the first phone is
  // paused.
  const howToAdd = () => {
    if (isElsewhere) return "switch to this computer's HQ before adding your phone.";
    return offer === "unavailable"
      ? FIRST_PHONE_PAUSED_MESSAGE
      : "select Add your phone, then scan the code in the orvanta app.";
  };
  return (
    <Platform
      name={NAME}
      advice={needsPhone ? howToAdd() : JUST_SIGN_IN}
      stage={offer}
      action={
        needsPhone &&
        !isElsewhere &&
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
            onPhoneAdded={() => {
              // The offer stays open here, so the panel remains until Close is pressed, though the
              // advice above has already changed.
              setAdded(true);
              tellLateChange();
            }}
          >
            <Button onClick={() => setOffer("closed")}>Close</Button>
          </PhoneOfferPanel>
        </section>
      )}
    </Platform>
  );
}
