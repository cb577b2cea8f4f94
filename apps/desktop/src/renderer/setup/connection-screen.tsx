import type { GatewayConnectionStatus } from "../../shared/hq.ts";
import { GatewayConnectionWizard } from "../connection/wizard/gateway-connection-wizard.tsx";
import { Card } from "../ui/card.tsx";

/** Another HQ, where the one of this computer or a saved one keeps the application from starting. */
export function ConnectionScreen(props: {
  onConnected: (status: GatewayConnectionStatus) => void;
  onCancel: () => void;
}) {
  return (
    <main className="flex h-full overflow-y-auto p-8">
      <Card className="m-auto w-full max-w-xl">
        <GatewayConnectionWizard level={1} {...props} />
      </Card>
    </main>
  );
}
