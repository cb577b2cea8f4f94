export const HQ_UNREACHABLE = "HQ is not reachable. Check that HQ runs, then try again.";
export const HQ_OFFLINE = "HQ offline — cached conversations are read-only";

const REASONS = [
  "HQ is not reachable.",
  "HQ is offline",
  "The HQ does not answer yet.",
  "HQ connection unavailable",
  HQ_OFFLINE,
];

/** Whether a sentence gives as its reason that the HQ is away. */
export const saysHqIsAway = (sentence: string): boolean =>
  REASONS.some((reason) => sentence.includes(reason));
