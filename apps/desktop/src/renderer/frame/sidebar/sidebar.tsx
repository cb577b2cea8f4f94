import { useLocation } from "@tanstack/react-router";
import { Building2, PanelLeftClose, PanelLeftOpen, Settings } from "lucide-react";
import { type CSSProperties, useEffect, useRef, useSyncExternalStore } from "react";
import { readHqName, useHqName } from "../../hq-state/hq-name.ts";
import { useGatewayStatus } from "../../hq-state/use-gateway-status.ts";
import { sidebarMaxWidth, useSidebarCollapsed, useUIStore } from "../../lib/ui-store.ts";
import { OrvantaLogo, OrvantaMark } from "../../ui/brand-mark.tsx";
import { cx } from "../../ui/cx.ts";
import { HealthDot } from "../../ui/health-dot.tsx";
import { IconButton } from "../../ui/icon-button.tsx";
import { PartBoundary } from "../../ui/part-boundary.tsx";
import { AgentNav } from "./agent-nav.tsx";
import { NavLink } from "./nav-link.tsx";
import { NeedsYouRow } from "./needs-you-row.tsx";
import { ResizeHandle } from "./resize-handle.tsx";

const RAIL_WIDTH = 56;

const HEALTH = { starting: "connecting", healthy: "connected", unhealthy: "disconnected" } as const;

export function Sidebar() {
  const collapsed = useSidebarCollapsed();
  const chosenWidth = useUIStore((state) => state.sidebarWidth);
  const maxWidth = sidebarMaxWidth(useSyncExternalStore(onResize, () => innerWidth));
  const width = Math.min(chosenWidth, maxWidth);
  const { status } = useGatewayStatus();
  const hqName = useHqName((state) => state.name);
  const showsChat = useLocation({ select: ({ pathname }) => pathname === "/chat" });
  const column = useRef<HTMLDivElement>(null);
  useEffect(readHqName, []);

  return (
    // biome-ignore lint/a11y/useSemanticElements: a section counts as a row, and this doesn't come and go
    <div
      ref={column}
      role="region"
      aria-label="Sidebar"
      // Only the screen that is shown is lit up, not the chat that waits behind it.
      data-shows-chat={showsChat || undefined}
      style={{ "--sidebar-width": `${collapsed ? RAIL_WIDTH : width}px` } as CSSProperties}
      // The handle stands out of it by the margin.
      className="relative w-(--sidebar-width) shrink-0 overflow-clip border-line border-r bg-panel transition-[width] duration-200 ease-calm [overflow-clip-margin:0.25rem] data-dragging:transition-none"
    >
      {/* It has its new width at once: what changes slowly is how much of it is in sight. */}
      <div className="flex h-full w-[calc(var(--sidebar-width)-1px)] flex-col">
        <header
          className={cx(
            "flex shrink-0 items-center",
            collapsed ? "flex-col gap-2 pt-3 pb-1" : "h-12 gap-2 pr-2 pl-4",
          )}
        >
          {collapsed ? <OrvantaMark size={24} /> : <OrvantaLogo />}
          {!collapsed && <HealthDot health={HEALTH[status]} name={hqName} className="ml-auto" />}
          <CollapseButton />
        </header>
        <nav
          aria-label="Main"
          className="flex min-h-0 flex-1 flex-col overflow-y-auto overflow-x-hidden pb-2"
        >
          <PartBoundary>
            <NeedsYouRow collapsed={collapsed} />
          </PartBoundary>
          <PartBoundary>
            <AgentNav collapsed={collapsed} />
          </PartBoundary>
          <div className="mx-3 my-2 h-px shrink-0 bg-line" />
          <NavLink to="/office" label="Office" icon={<Building2 />} collapsed={collapsed} beta />
        </nav>
        <footer
          className={cx(
            "flex shrink-0 items-center border-line border-t py-2",
            collapsed ? "flex-col gap-1" : "pr-2 *:first:flex-1",
          )}
        >
          <NavLink to="/settings" label="Settings" icon={<Settings />} collapsed={collapsed} />
          <CollapseButton />
        </footer>
      </div>
      {!collapsed && <ResizeHandle column={column} width={width} maxWidth={maxWidth} />}
    </div>
  );
}

function CollapseButton() {
  const collapsed = useSidebarCollapsed();
  const toggle = useUIStore((state) => state.toggleSidebar);
  const label = collapsed ? "Expand sidebar" : "Collapse sidebar";
  return (
    <IconButton label={label} tooltip={`${label} (⌘B)`} onClick={toggle}>
      {collapsed ? <PanelLeftOpen /> : <PanelLeftClose />}
    </IconButton>
  );
}

function onResize(changed: () => void) {
  addEventListener("resize", changed);
  return () => removeEventListener("resize", changed);
}
