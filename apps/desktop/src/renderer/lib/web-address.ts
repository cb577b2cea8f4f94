import { api } from "./bridge.ts";

/** Only such addresses, taken from what agents write, are ever handed to the system. */
const isWebAddress = (address: string): boolean => /^https?:\/\//.test(address);

/** Opens a web address in the system's browser; with any other nothing happens. */
export function openWebAddress(address: string | undefined): void {
  if (address && isWebAddress(address))
    void api()
      .openExternal(address)
      .catch(() => {});
}
