/** How the services misbehave on purpose, to see what the application does then. */
export interface Switches {
  accountServiceSilent: boolean;
  /** It breaks every connection, as a missing network would. */
  accountServiceUnreachable: boolean;
  controlPlaneSilent: boolean;
  /** The usage-data preference can't be read or changed, while events are still taken. */
  usagePreferenceFails: boolean;
  /** A new HQ's approval carries the fingerprint of another key. */
  fingerprintForged: boolean;
  /** No phone codes are made, and an account without a trusted phone pairs no device. */
  firstPhonePaused: boolean;
  /** New HQs and phone codes are refused. */
  tooManyRequests: boolean;
  /** An unknown address is refused at once, not turned into a sign-up after its code. */
  unknownAddressRefused: boolean;
  /** A sign-in needs a second factor, and a sign-up a first name: only the web asks for these. */
  moreAsked: boolean;
}

export const allWell: Switches = {
  accountServiceSilent: false,
  accountServiceUnreachable: false,
  controlPlaneSilent: false,
  usagePreferenceFails: false,
  fingerprintForged: false,
  firstPhonePaused: false,
  tooManyRequests: false,
  unknownAddressRefused: false,
  moreAsked: false,
};
