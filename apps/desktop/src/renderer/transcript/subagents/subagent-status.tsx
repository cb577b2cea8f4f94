/*
 * Turns a sub-agent's status into what is seen of it: one icon for a single sub-agent, or a row of
 * dots for several. Two tables keyed by status hold the classes, and they don't agree everywhere:
 * "waiting" has the warning colour as a dot but the accent colour as an icon.
 */
import { Ban, Check, CirclePause, CircleX, Hourglass, LoaderCircle } from "lucide-react";
import type { SubagentGroup, SubagentStatus } from "../../chat-state/subagent-groups.ts";
import { cx } from "../../ui/cx.ts";

export const SUBAGENT_DOT_COLOR: Readonly<Record<SubagentStatus, string>> = {
  running: "bg-accent",
  waiting: "bg-warn",
  done: "bg-good",
  failed: "bg-bad",
  cancelled: "bg-ink-faint",
  interrupted: "bg-ink-faint",
  max_turns: "bg-bad",
};

const GLYPHS = {
  running: { Icon: LoaderCircle, tone: "text-accent" },
  waiting: { Icon: LoaderCircle, tone: "text-accent" },
  done: { Icon: Check, tone: "text-good" },
  failed: { Icon: CircleX, tone: "text-bad" },
  cancelled: { Icon: Ban, tone: "text-ink-faint" },
  interrupted: { Icon: CirclePause, tone: "text-ink-faint" },
  max_turns: { Icon: Hourglass, tone: "text-ink-faint" },
};

export function SubagentStatusIcon({ status, live }: { status: SubagentStatus; live: boolean }) {
  // A status that the table lacks at run time, whatever its type says, is drawn like a cancelled
  // one.
  const { Icon, tone } = GLYPHS[status] ?? GLYPHS.cancelled;
  // Just "running" and "waiting" use LoaderCircle, so a finished sub-agent stands still even while
  // live is true.
  const turns = live && Icon === LoaderCircle;
  return (
    <Icon aria-hidden="true" className={cx("size-3.5 shrink-0", tone, turns && "animate-spin")} />
  );
}

/** One dot for each sub-agent; the text beside them says the same. */
export function SubagentDots({
  workers,
}: {
  workers: readonly Pick<SubagentGroup, "subagentId" | "type" | "status">[];
}) {
  return (
    <span aria-hidden="true" className="flex min-w-0 flex-wrap items-center gap-1">
      {workers.map(({ subagentId, type, status }) => (
        <span
          key={subagentId}
          title={`${type}: ${status}`}
          className={cx("size-2 rounded-full", SUBAGENT_DOT_COLOR[status])}
        />
      ))}
    </span>
  );
}
