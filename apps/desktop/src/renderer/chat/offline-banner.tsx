import type { RefObject } from "react";
import { useGatewayStatus } from "../hq-state/use-gateway-status.ts";
import { api } from "../lib/bridge.ts";
import { useWrite } from "../lib/use-write.ts";
import { Banner } from "../ui/banner.tsx";
import { Button } from "../ui/button.tsx";
import { takeFocus } from "./take-focus.ts";

interface OfflineBannerProps {
  /** The last attempt to reach the HQ has failed. */
  isOffline: boolean;
  /** What keeps the HQ from being used, if that is known. */
  reason?: string | undefined;
  messageBox: RefObject<HTMLElement | null>;
}

const OFFLINE = "HQ offline — cached conversations are read-only.";

/** Says that the HQ is gone, and offers to start it once nothing else will. */
export function OfflineBanner({ isOffline, reason = OFFLINE, messageBox }: OfflineBannerProps) {
  const { status, givenUpFor } = useGatewayStatus();
  if (!isOffline && status !== "unhealthy") return null;
  if (givenUpFor !== null) return <StartBanner reason={givenUpFor} messageBox={messageBox} />;
  return <Banner tone="warn">{reason}</Banner>;
}

function StartBanner({
  reason,
  messageBox,
}: Pick<OfflineBannerProps, "messageBox"> & { reason: string }) {
  const { busy, failure, run } = useWrite("The HQ could not be started");
  const start = async () => {
    const { hqId } = await api().gatewayGetHqVersion();
    await api().gatewayRestart(hqId);
    takeFocus(messageBox.current);
  };
  const button = (
    <Button size="small" busy={busy} onClick={() => run(start)}>
      Start HQ
    </Button>
  );
  return (
    <Banner tone="warn" action={button}>
      {OFFLINE} {failure ?? reason}
    </Banner>
  );
}
