import { isRecord } from "../../shared/records.ts";
import { plural } from "../words/plural.ts";
import { shorten } from "../words/truncate-text.ts";
import { withoutMarks } from "../words/without-marks.ts";
import type { SubagentGroup, SubagentStatus } from "./subagent-groups.ts";

const SUBAGENT_STATUS_LABEL: Readonly<Record<SubagentStatus, string>> = {
  running: "Running",
  waiting: "Waiting for input",
  done: "Done",
  failed: "Failed",
  cancelled: "Cancelled",
  interrupted: "Interrupted",
  max_turns: "Max turns reached",
};

/** A newer HQ may know further ones, which go by their own word. */
export const subagentStatusLabel = (status: SubagentStatus): string =>
  SUBAGENT_STATUS_LABEL[status] ?? status;

const STATUS_ORDER = Object.keys(SUBAGENT_STATUS_LABEL) as SubagentStatus[];

/** "3 agents · 2 running · 1 done" */
export function formatClusterSummary(
  groups: readonly Pick<SubagentGroup, "status">[],
  counted: readonly SubagentStatus[] = STATUS_ORDER,
): string {
  const counts = counted.map((status) => {
    const count = groups.filter((group) => group.status === status).length;
    return count > 0 && `${count} ${status.replace("_", " ")}`;
  });
  return [plural(groups.length, "agent"), ...counts.filter(Boolean)].join(" · ");
}

const LONGEST_SUMMARY = 120;

/** The first line of a report that says something, without its Markdown marks. */
export function subagentReportSummary(report: string): string {
  for (const line of report.split("\n")) {
    const words = withoutMarks(line)
      .replace(/^[\s>#*|-]+/, "")
      .replace(/\s+/g, " ")
      .trim();
    if (words) return shorten(words, LONGEST_SUMMARY);
  }
  return "";
}

export function subagentElapsedMs(
  startedAt: string,
  endedAt: string | undefined,
  running: boolean,
  now: number,
): number | null {
  const start = Date.parse(startedAt);
  if (Number.isNaN(start)) return null;
  const end = Date.parse(endedAt ?? "");
  if (!Number.isNaN(end)) return Math.max(0, end - start);
  return running ? Math.max(0, now - start) : null;
}

export const formatToolCount = (count: number): string => plural(count, "tool use");

export const subagentTitle = ({ type, name }: Pick<SubagentGroup, "type" | "name">): string =>
  type || name || "sub-agent";

/** "12.3k in · 678 out" */
export function formatUsage(usage: unknown): string | null {
  const { inputTokens, outputTokens } = isRecord(usage) ? usage : {};
  if (typeof inputTokens !== "number" || typeof outputTokens !== "number") return null;
  return `${inThousands(inputTokens)} in · ${inThousands(outputTokens)} out`;
}

/** "999", "1.5k", "2.5M" */
export const formatTokens = (count: number): string =>
  count < 1_000_000 ? inThousands(count) : `${(count / 1_000_000).toFixed(1)}M`;

export const inThousands = (count: number): string =>
  count < 1000 ? String(count) : `${(count / 1000).toFixed(1)}k`;
