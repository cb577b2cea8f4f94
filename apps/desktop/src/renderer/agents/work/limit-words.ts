import type { AutonomyStatus } from "../../../shared/work.ts";
import { dotted } from "../../words/dotted.ts";
import { plural } from "../../words/plural.ts";
import { clockInWords } from "../../words/times.ts";
import { typedNumber } from "../../words/typed.ts";

/** The limit that was reached is the one shown; before that, the one that is being used. */
export function limitUnit(status: AutonomyStatus): "usd" | "tokens" {
  const { dailyLimitUsd, dailyLimitTokens, usage, limitReached } = status;
  if (dailyLimitUsd > 0 && usage.usdEstimate >= dailyLimitUsd) return "usd";
  if (dailyLimitTokens > 0 && usage.noCostTokens >= dailyLimitTokens) return "tokens";
  // A limit of 0 allows nothing, and only the limit that is shown can be raised.
  if (limitReached && dailyLimitUsd === 0) return "usd";
  if (limitReached && dailyLimitTokens === 0) return "tokens";
  return usage.usdEstimate === 0 && usage.noCostTokens > 0 ? "tokens" : "usd";
}

export function todayInWords(status: AutonomyStatus, zone: string) {
  const { dailyLimitUsd, dailyLimitTokens, usage, resetsAt } = status;
  const byTokens = limitUnit(status) === "tokens";
  const used = byTokens ? usage.noCostTokens : usage.usdEstimate;
  const limit = byTokens ? dailyLimitTokens : dailyLimitUsd;
  const reset = clockInWords(resetsAt, zone);
  const turns = plural(usage.turns, "turn");
  return {
    amount: byTokens
      ? `${tokensInWords(used)} of ${tokensInWords(limit)} tokens`
      : `${spentUsd(used)} of ${limit.toFixed(2)}`,
    detail: dotted(turns, reset && `resets at ${reset}`, "your own chats are not counted"),
    fraction: limit > 0 ? Math.min(1, used / limit) : 1,
  };
}

const spentUsd = (amount: number): string =>
  amount > 0 && amount < 0.01 ? "under USD 0.01" : `USD ${roundedDown(amount, 2)}`;

function tokensInWords(count: number): string {
  if (count >= 1_000_000) return `${roundedDown(count / 1_000_000, count % 1_000_000 ? 1 : 0)}M`;
  return count >= 1000 ? `${roundedDown(count / 1000, 0)}k` : String(count);
}

/** What is nearly used up must not read as if it were; 0.29 is a little less than that to a computer. */
const roundedDown = (amount: number, digits: number): string =>
  (Math.floor(amount * 10 ** digits + 1e-6) / 10 ** digits).toFixed(digits);

export const limitDraft = (status: AutonomyStatus, byTokens: boolean): string =>
  String(byTokens ? status.dailyLimitTokens : Number(status.dailyLimitUsd.toFixed(2)));

export function limitDraftError(draft: string, byTokens: boolean): string | null {
  const amount = typedNumber(draft);
  if (byTokens ? Number.isInteger(amount) : Number.isFinite(amount)) return null;
  return byTokens
    ? "Enter a whole number of tokens, for example 500000"
    : "Enter an amount in USD, for example 2.50";
}
