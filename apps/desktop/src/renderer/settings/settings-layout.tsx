import { Link, Outlet } from "@tanstack/react-router";
import {
  Cable,
  Globe,
  type LucideIcon,
  MessagesSquare,
  Plug,
  Puzzle,
  SlidersHorizontal,
  Smartphone,
  TabletSmartphone,
  Wrench,
} from "lucide-react";
import { useRef } from "react";
import { cx } from "../ui/cx.ts";
import { navRowClass } from "../ui/nav-row.ts";
import { Tooltip } from "../ui/tooltip.tsx";

interface RailItem {
  readonly to: string;
  readonly label: string;
  readonly icon: LucideIcon;
  /** Active on its own path alone, not on those below it. */
  readonly exact?: boolean;
}

const groups: readonly { readonly label?: string; readonly items: readonly RailItem[] }[] = [
  {
    items: [
      { to: "/settings", label: "General", icon: Wrench, exact: true },
      { to: "/settings/agent-defaults", label: "Agent defaults", icon: SlidersHorizontal },
      { to: "/settings/chat", label: "Chat", icon: MessagesSquare },
    ],
  },
  {
    label: "Providers and tools",
    items: [
      { to: "/settings/ai-providers", label: "AI Providers", icon: Plug },
      { to: "/settings/connectors", label: "Connectors (MCP)", icon: Cable },
      { to: "/settings/plugins", label: "Plugins", icon: Puzzle },
      { to: "/settings/browser", label: "Browser", icon: Globe },
    ],
  },
  {
    label: "Access",
    items: [
      { to: "/settings/messaging-apps", label: "Messaging Apps", icon: Smartphone },
      { to: "/settings/devices", label: "Devices", icon: TabletSmartphone },
    ],
  },
];

/** The rail follows the room that the sidebar leaves: where that is little, only its pictograms stay. */
export function SettingsLayout() {
  return (
    <div className="@container flex min-h-0 flex-1">
      {/* Its title stands level with the page's, which begins lower once the page beside it is wide. */}
      <div className="@max-2xl:[scrollbar-width:none] @min-[calc(55rem+10px)]:py-8 flex @2xl:w-52 w-14 shrink-0 flex-col overflow-y-auto border-line border-r py-5">
        <div className="@2xl:mb-3 flex @2xl:h-8 shrink-0 items-center px-5">
          <h1 className="@max-2xl:sr-only font-semibold text-title">Settings</h1>
        </div>
        <nav aria-label="Settings sections">
          {groups.map(({ label, items }) => (
            <div key={label ?? ""} className="flex flex-col gap-0.5">
              {label && <GroupCaption label={label} />}
              {items.map((item) => (
                <RailLink key={item.to} {...item} />
              ))}
            </div>
          ))}
        </nav>
      </div>
      <div className="flex min-h-0 min-w-0 flex-1 flex-col">
        <Outlet />
      </div>
    </div>
  );
}

function GroupCaption({ label }: { label: string }) {
  return (
    <>
      <p className="mt-5 mb-1 @max-2xl:hidden px-5 text-ink-faint text-small">{label}</p>
      <hr aria-hidden className="mx-3 my-2 @2xl:hidden border-line" />
    </>
  );
}

function RailLink({ to, label, icon: Icon, exact = false }: RailItem) {
  const text = useRef<HTMLSpanElement>(null);
  // For the eye it is a single pixel where only the pictograms stay.
  const isUnseen = () => (text.current?.clientWidth ?? 0) <= 1;
  return (
    <Tooltip text={label} side="right" isNeeded={isUnseen}>
      <Link
        to={to}
        activeOptions={{ exact }}
        className={cx(navRowClass(false), "aria-[current=page]:font-semibold")}
      >
        <Icon />
        <span ref={text} title={label} className="@max-2xl:sr-only truncate">
          {label}
        </span>
      </Link>
    </Tooltip>
  );
}
