import type { MenuItemConstructorOptions } from "electron";
import type { GatewayStatus } from "../../shared/hq.ts";

export interface TrayState {
  readonly label: string;
  readonly status: "running" | "starting" | "stopped" | "away";
  readonly agents: number;
  /** Unknown of an HQ on another computer. */
  readonly phones: number | null;
  /** Installs the update that was downloaded, if one was. */
  readonly restartToUpdate: (() => void) | undefined;
}

export interface TrayActions {
  open(): void;
  copyName(): void;
  quitWithHq(): void;
}

/** An HQ on another computer may well run while nobody here reaches it. */
export const trayStatus = (
  poller: GatewayStatus,
  { startBlocked, isElsewhere }: { startBlocked: boolean; isElsewhere: boolean },
): TrayState["status"] => {
  if (isElsewhere && poller === "unhealthy") return "away";
  if ((startBlocked && !isElsewhere) || poller === "unhealthy") return "stopped";
  return poller === "healthy" ? "running" : "starting";
};

export const trayTooltip = (state: TrayState): string => `orvanta HQ · ${state.label}`;

export function buildTrayMenuTemplate(
  state: TrayState,
  actions: TrayActions,
): MenuItemConstructorOptions[] {
  return [
    // A single "&" would mark the letter after it as a key, and not be shown.
    { label: trayTooltip(state).replaceAll("&", "&&"), enabled: false },
    { label: stateLine(state), enabled: false },
    { type: "separator" },
    { label: "Open orvanta Desktop", click: actions.open },
    { label: "Copy HQ name", click: actions.copyName },
    ...(state.restartToUpdate
      ? [
          { type: "separator" } as const,
          { label: "Restart to update", click: state.restartToUpdate },
        ]
      : []),
    { type: "separator" },
    { label: "Quit orvanta…", click: actions.quitWithHq },
  ];
}

function stateLine({ status, agents, phones }: TrayState): string {
  switch (status) {
    case "running":
      // A phone that was just allowed counts once it has opened the HQ. "0 phones" would be wrong.
      return `Running · ${plural(agents, "agent")}${phones ? ` · ${plural(phones, "phone")}` : ""}`;
    case "starting":
      return "Starting · Open orvanta Desktop to see progress";
    case "stopped":
      return "Not running · Open orvanta Desktop to restart it";
    case "away":
      return "Not reachable · It runs on another computer";
  }
}

const plural = (count: number, noun: string) => `${count} ${noun}${count === 1 ? "" : "s"}`;
