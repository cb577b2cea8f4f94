import { Link } from "@tanstack/react-router";
import type { ReactNode } from "react";
import { expandSidebarBesideScreen } from "../../lib/ui-store.ts";
import { navRowClass } from "../../ui/nav-row.ts";
import { Tooltip } from "../../ui/tooltip.tsx";

interface NavLinkProps {
  to: "/office" | "/settings";
  label: string;
  icon: ReactNode;
  collapsed: boolean;
  beta?: boolean;
}

export function NavLink({ to, label, icon, collapsed, beta = false }: NavLinkProps) {
  const link = (
    <Link to={to} onClick={expandSidebarBesideScreen} className={navRowClass(collapsed)}>
      {icon}
      <span className={collapsed ? "sr-only" : undefined}>
        {label}
        {beta && <span className="text-ink-faint text-small"> Beta</span>}
      </span>
    </Link>
  );
  if (!collapsed) return link;
  return (
    <Tooltip text={beta ? `${label} (Beta)` : label} side="right">
      {link}
    </Tooltip>
  );
}
