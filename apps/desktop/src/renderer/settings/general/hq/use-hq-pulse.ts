import { useEffect, useState } from "react";
import type { GatewayStatus, HqVersionContext } from "../../../../shared/hq.ts";
import { api } from "../../../lib/bridge.ts";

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
    let sent = 0;
    let applied = 0;
    let wasPushed = false;
    let timer: ReturnType<typeof setInterval> | undefined;

    const read = async () => {
      sent += 1;
      const own = sent;
      const answer = await api()
        .gatewayGetHqVersion()
        .catch(() => null);
      if (!answer || own < applied) return;
      applied = own;
      setContext(answer);
    };
    const pace = () => {
      clearInterval(timer);
      if (!document.hidden) timer = setInterval(read, READ_EVERY_MS);
    };
    const onVisibilityChange = () => {
      pace();
      if (!document.hidden) read();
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
    pace();
    document.addEventListener("visibilitychange", onVisibilityChange);
    return () => {
      applied = Number.POSITIVE_INFINITY;
      stopStatus();
      clearInterval(timer);
      document.removeEventListener("visibilitychange", onVisibilityChange);
    };
  }, []);

  return { status, context };
}
