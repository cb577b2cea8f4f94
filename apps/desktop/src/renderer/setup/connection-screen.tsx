import type { GatewayConnectionStatus } from "../../shared/hq.ts";
import { GatewayConnectionWizard } from "../connection/wizard/gateway-connection-wizard.tsx";
import { api } from "../lib/api.ts";
import { Card } from "../ui/card.tsx";

/** Another HQ, where the one of this computer or a saved one keeps the application from starting. */
export function ConnectionScreen(props: {
  onConnected: (status: GatewayConnectionStatus) => void;
  onCancel: () => void;
}) {
  /** An HQ elsewhere has been set up already; the one of this computer still has to be. */
  const connected = async (status: GatewayConnectionStatus) => {
    if (status.profile.mode !== "local") await api.setupCompleteLater().catch(() => {});
    props.onConnected(status);
  };
  return (
    <main className="flex h-full overflow-y-auto p-8">
      <Card className="m-auto w-full max-w-xl">
        <GatewayConnectionWizard level={1} {...props} onConnected={connected} />
      </Card>
    </main>
  );
}
