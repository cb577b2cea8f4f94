import {
  CircleCheck,
  CirclePause,
  CircleX,
  Gauge,
  Hourglass,
  LoaderCircle,
  type LucideIcon,
  OctagonAlert,
  Search,
  Target,
} from "lucide-react";
import type { GoalState } from "../../chat-state/goal-words.ts";
import { cx } from "../../ui/cx.ts";

const GLYPHS: Readonly<Record<GoalState["glyph"], readonly [LucideIcon, string]>> = {
  working: [LoaderCircle, "text-accent motion-safe:animate-spin"],
  checking: [Search, "text-accent"],
  waiting: [Hourglass, "text-ink-muted"],
  paused: [CirclePause, "text-ink-muted"],
  blocked: [OctagonAlert, "text-warn"],
  limit: [Gauge, "text-ink-muted"],
  done: [CircleCheck, "text-good"],
  cancelled: [CircleX, "text-ink-muted"],
  unknown: [Target, "text-ink-muted"],
};

export function StateGlyph({ glyph }: Pick<GoalState, "glyph">) {
  const [Icon, look] = GLYPHS[glyph];
  return <Icon aria-hidden="true" className={cx("size-4 shrink-0", look)} />;
}
