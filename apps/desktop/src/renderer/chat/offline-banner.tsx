import type { RefObject } from "react";
import { useGatewayStatus } from "../hq-state/use-gateway-status.ts";
import { api } from "../lib/bridge.ts";
import { useWrite } from "../lib/use-write.ts";
import { Banner } from "../ui/banner.tsx";
import { Button } from "../ui/button.tsx";

interface OfflineBannerProps {
  /** The last attempt to reach the HQ has failed. */
  isOffline: boolean;
  messageBox: RefObject<HTMLElement | null>;
}

/** Says that the HQ is gone, and offers to start it once nothing else will. */
export function OfflineBanner({ isOffline, messageBox }: OfflineBannerProps) {
  const { status, hasGivenUp } = useGatewayStatus();
  const { busy, failure, run } = useWrite("The HQ could not be started");
  if (!isOffline && status !== "unhealthy") return null;
  const start = async () => {
    const { hqId } = await api().gatewayGetHqVersion();
    await api().gatewayRestart(hqId);
  };
  return (
    <Banner
      tone="warn"
      action={
        hasGivenUp && (
          <Button
            size="small"
            busy={busy}
            onClick={() => run(start, () => messageBox.current?.focus())}
          >
            Start HQ
          </Button>
        )
      }
    >
      {failure ?? "HQ offline — cached conversations are read-only."}
    </Banner>
  );
}
