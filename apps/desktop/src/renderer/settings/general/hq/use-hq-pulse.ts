import { useEffect, useState } from "react";
import type { GatewayStatus, HqVersionContext } from "../../../../shared/hq.ts";
import { createLatest } from "../../../../shared/latest.ts";
import { api } from "../../../lib/bridge.ts";
import { whileSeen } from "../../../lib/while-seen.ts";

/** The relay's state changes without a push. */
const READ_EVERY_MS = 10_000;

interface HqPulse {
  readonly status: GatewayStatus;
  readonly context: HqVersionContext | null;
}

/** How the HQ is doing, kept fresh while the window can be seen. */
export function useHqPulse(): HqPulse {
  const [status, setStatus] = useState<GatewayStatus>("starting");
  const [context, setContext] = useState<HqVersionContext | null>(null);

  useEffect(() => {
    const latest = createLatest();
    let wasPushed = false;

    const read = async () => {
      const reading = latest.begin();
      const answer = await api()
        .gatewayGetHqVersion()
        .catch(() => null);
      if (answer && reading.isNews()) setContext(answer);
    };

    api()
      .gatewayGetStatus()
      .then((first) => wasPushed || setStatus(first))
      .catch(() => {});
    const stopStatus = api().gatewayOnStatus((pushed) => {
      wasPushed = true;
      setStatus(pushed);
      read();
    });
    read();
    const stopReads = whileSeen(read, READ_EVERY_MS);
    return () => {
      latest.outdate();
      stopStatus();
      stopReads();
    };
  }, []);

  return { status, context };
}
