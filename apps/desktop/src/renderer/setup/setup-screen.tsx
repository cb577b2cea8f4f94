import type { SetupStatus } from "../../shared/setup.ts";
import { GatewayFailedScreen } from "./gateway-failed-screen.tsx";
import { SecretStoreScreen } from "./secret-store/secret-store-screen.tsx";
import { SetupWizard } from "./setup-wizard.tsx";

interface SetupScreenProps {
  status: SetupStatus;
  onRecovered: () => Promise<void>;
  onComplete: (path?: string) => void;
}

/** What stands between the start and the application, where something does. */
export function SetupScreen({ status, onRecovered, onComplete }: SetupScreenProps) {
  switch (status.state) {
    case "store-locked":
      return (
        <SecretStoreScreen
          reason={status.reason}
          initialRecovery={status.recovery}
          onRecovered={onRecovered}
        />
      );
    case "gateway-failed":
      return <GatewayFailedScreen {...status} onRecovered={onRecovered} />;
    case "needs-setup":
      return <SetupWizard onComplete={onComplete} />;
    default:
      return null;
  }
}
