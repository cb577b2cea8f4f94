/** Only such addresses, which agents and pages may have written, are ever handed to the system. */
export const isWebAddress = (address: string): boolean => /^https?:\/\//.test(address);
