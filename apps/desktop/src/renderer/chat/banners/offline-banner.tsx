import { HQ_AWAY } from "../../../shared/hq-away.ts";
import { useWrite } from "../../asking/use-write.ts";
import { useGatewayStatus } from "../../hq-state/use-gateway-status.ts";
import { api } from "../../lib/api.ts";
import { Banner } from "../../ui/banner.tsx";
import { Button } from "../../ui/button.tsx";

interface OfflineBannerProps {
  /** The last attempt to reach the HQ has failed. */
  isOffline: boolean;
  /** What keeps the HQ from being used, if that is known. */
  reason?: string | undefined;
}

/** Says that the HQ is gone, and offers to start it once nothing else will. */
export function OfflineBanner({ isOffline, reason = HQ_AWAY }: OfflineBannerProps) {
  const { status, givenUpFor } = useGatewayStatus();
  if (!isOffline && status !== "unhealthy") return null;
  if (givenUpFor !== null) return <StartBanner reason={givenUpFor} />;
  return <Banner tone="warn">{reason}</Banner>;
}

function StartBanner({ reason }: { reason: string }) {
  const { busy, failure, run } = useWrite(["The HQ", "started"]);
  const start = async () => {
    const { hqId } = await api.gatewayGetHqVersion();
    await api.gatewayRestart(hqId);
  };
  const button = (
    <Button size="small" busy={busy} onClick={() => run(start)}>
      Start HQ
    </Button>
  );
  return (
    <Banner tone="warn" action={button}>
      {HQ_AWAY} {failure ?? reason}
    </Banner>
  );
}
