import { PRODUCT_ADDRESSES } from "../../../shared/product-addresses.ts";
import { useRead } from "../../asking/use-read.ts";
import { BesideCode, PHONE_CODE_SIZE, ScanSteps } from "../../connection/beside-code.tsx";
import { api } from "../../lib/api.ts";
import { Button } from "../../ui/button.tsx";
import { Card } from "../../ui/card.tsx";
import { QrPicture } from "../../ui/qr-picture.tsx";
import { Screen, ScreenHeading } from "../../ui/screen.tsx";
import { Spinner } from "../../ui/spinner.tsx";

/** For an account that has its trusted phone already: that phone only has to choose this HQ. */
export function InstallApp({ onSkip }: { onSkip: () => void }) {
  const hqLabel = useRead(api.hqLabel).value || "this HQ";
  const code = (
    <QrPicture
      text={PRODUCT_ADDRESSES.phoneApp}
      size={PHONE_CODE_SIZE}
      alt="QR code for the orvanta iPhone app"
      failureText={PRODUCT_ADDRESSES.phoneApp}
    />
  );
  const steps = (
    <ScanSteps>
      <li>Scan this code with your iPhone camera.</li>
      <li>Install orvanta from TestFlight.</li>
      <li>Open the app. Sign in with the same account.</li>
      <li>Select this HQ: {hqLabel}.</li>
    </ScanSteps>
  );
  return (
    <Screen wide>
      <ScreenHeading title="Add your iPhone">
        With the orvanta app you can talk to your crewlet when you are away from this Mac. We
        recommend it. Your phone also approves new sign-ins to your account.
      </ScreenHeading>
      <Card className="flex flex-col gap-4 p-5">
        <BesideCode code={code}>
          {steps}
          <p role="status" className="flex gap-2 text-ink-muted">
            <Spinner className="mt-0.5 shrink-0" />
            Waiting for your iPhone… This screen moves on by itself when your phone connects.
          </p>
        </BesideCode>
        <div className="flex justify-end gap-2">
          <Button onClick={onSkip}>Skip for now</Button>
          <Button look="primary" disabled>
            Continue
          </Button>
        </div>
      </Card>
      <p className="text-center text-ink-faint text-small">
        Android: available soon. You can add a phone later in Settings &gt; Devices.
      </p>
    </Screen>
  );
}
