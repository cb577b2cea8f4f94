import { useEffect } from "react";
import { useGatewayStatus } from "../../../hq-state/use-gateway-status.ts";
import { api } from "../../../lib/bridge.ts";
import { useRead } from "../../../lib/use-read.ts";
import { whileSeen } from "../../../lib/while-seen.ts";

/** The relay's state changes without a push. */
const READ_EVERY_MS = 10_000;

const readContext = () => api().gatewayGetHqVersion();

/** How the HQ is doing, kept fresh while the window can be seen. */
export function useHqPulse() {
  const { status } = useGatewayStatus();
  const { value: context, failure, reload } = useRead(readContext);
  useEffect(() => api().gatewayOnStatus(reload), [reload]);
  useEffect(() => whileSeen(reload, READ_EVERY_MS), [reload]);
  return { status, context, isUnread: !context && failure === null };
}
