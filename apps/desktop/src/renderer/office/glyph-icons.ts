import {
  Bell,
  Check,
  CircleQuestionMark,
  Gauge,
  type LucideIcon,
  MessageCircleQuestionMark,
  Minus,
  Moon,
  Play,
  Unplug,
  X,
} from "lucide-react";
import type { Glyph } from "./model/model.ts";

export const GLYPH_ICON: Record<Glyph, LucideIcon> = {
  question: MessageCircleQuestionMark,
  bell: Bell,
  gauge: Gauge,
  play: Play,
  cross: X,
  check: Check,
  moon: Moon,
  minus: Minus,
  unplug: Unplug,
  help: CircleQuestionMark,
};
