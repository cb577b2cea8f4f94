import { useEffect, useState } from "react";
import { isPairedPhone } from "../../../shared/phones.ts";
import { api } from "../../lib/bridge.ts";

const DEVICE_POLL_MS = 3000;

export interface ConnectedPhone {
  readonly label: string;
  readonly connectedAt: string;
}

/** Watches for the first phone that is paired with this HQ. */
export function usePhonePairing(): ConnectedPhone | null {
  const [phone, setPhone] = useState<ConnectedPhone | null>(null);
  useEffect(() => {
    let isShown = true;
    const poll = async () => {
      const devices = await api()
        .devicesList()
        .catch(() => []);
      if (!isShown) return;
      const found = devices.find(isPairedPhone);
      const connectedAt = new Date().toISOString();
      if (found) setPhone({ label: found.label || "Your iPhone", connectedAt });
      else timer = setTimeout(poll, DEVICE_POLL_MS);
    };
    let timer = setTimeout(poll, DEVICE_POLL_MS);
    return () => {
      isShown = false;
      clearTimeout(timer);
    };
  }, []);
  return phone;
}
