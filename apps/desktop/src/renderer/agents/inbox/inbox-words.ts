import type { AutonomyPatch, AutonomyStatus, NeedsYouItem } from "../../../shared/work.ts";

export function cardTitle({ kind, title }: Pick<NeedsYouItem, "kind" | "title">): string {
  const text = title.trim();
  if (!text) return kind === "thread" ? "Paused. Open the thread for details." : "Needs you";
  // The HQ names the time on its own clock; the card's button names it on the user's.
  return kind === "limit"
    ? text.replace(/,?\s*\bor wait until \d{1,2}:\d{2}\.?$/i, ", or wait for the daily reset.")
    : text;
}

function limitCause({ usage, dailyLimitUsd, dailyLimitTokens }: AutonomyStatus) {
  const tokens = usage.noCostTokens >= dailyLimitTokens;
  return { money: usage.usdEstimate >= dailyLimitUsd || !tokens, tokens };
}

export function usageLine(status: AutonomyStatus): string {
  const { usage, dailyLimitUsd, dailyLimitTokens } = status;
  const { money, tokens } = limitCause(status);
  return [
    money && `${usd(usage.usdEstimate)} of ${usd(dailyLimitUsd)} used today.`,
    tokens &&
      `${formatTokens(usage.noCostTokens)} of ${formatTokens(dailyLimitTokens)} tokens used today on models without a price.`,
    "Your own chats still work.",
  ]
    .filter(Boolean)
    .join(" ");
}

/** Doubles what has stopped the agent, until it can go on: one turn may cost more than the limit. */
export function limitRaise(status: AutonomyStatus): { label: string; patch: AutonomyPatch } {
  const { money, tokens } = limitCause(status);
  const { usdEstimate, noCostTokens } = status.usage;
  const dailyLimitUsd = doubledPast(usdEstimate, Math.max(1, 2 * status.dailyLimitUsd));
  const dailyLimitTokens = doubledPast(noCostTokens, Math.max(1000, 2 * status.dailyLimitTokens));
  const amounts = [
    money && usd(dailyLimitUsd).replace(/\.00$/, ""),
    tokens && `${formatTokens(dailyLimitTokens)} tokens`,
  ];
  return {
    label: `Raise to ${amounts.filter(Boolean).join(" and ")}`,
    patch: money ? { dailyLimitUsd, ...(tokens && { dailyLimitTokens }) } : { dailyLimitTokens },
  };
}

const doubledPast = (used: number, limit: number): number =>
  limit * 2 ** Math.max(0, Math.floor(Math.log2(used / limit)) + 1);

const usd = (amount: number): string => `USD ${amount.toFixed(2)}`;

function formatTokens(count: number): string {
  if (count >= 1_000_000) return `${Number((count / 1_000_000).toFixed(1))}M`;
  return count >= 1000 ? `${Number((count / 1000).toFixed(1))}k` : String(Math.round(count));
}
