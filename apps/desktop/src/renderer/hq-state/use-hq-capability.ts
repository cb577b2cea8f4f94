import { useEffect, useState } from "react";
import type { HqCapability } from "../../shared/capabilities.ts";
import { api } from "../lib/bridge.ts";
import { onHqSwitch } from "./hq-store.ts";

/** What the page saw last: a screen that opens again doesn't hide for a moment what the HQ can do. */
const lastAnswer = new Map<HqCapability, boolean>();
onHqSwitch(() => lastAnswer.clear());

/** Whether the connected HQ offers something that an older one may not. */
export function useHqCapability(capability: HqCapability): boolean {
  const [offered, setOffered] = useState(() => lastAnswer.get(capability) ?? false);

  useEffect(() => {
    let newest = 0;
    const read = async () => {
      newest += 1;
      const own = newest;
      const { profile } = await api().gatewayConnectionGet();
      if (own !== newest) return;
      const answer = profile.capabilities?.includes(capability) ?? false;
      lastAnswer.set(capability, answer);
      setOffered(answer);
    };
    const readAgain = () => void read().catch(() => {});

    readAgain();
    const stop = api().gatewayOnStatus(readAgain);
    return () => {
      newest = 0;
      stop();
    };
  }, [capability]);

  return offered;
}
