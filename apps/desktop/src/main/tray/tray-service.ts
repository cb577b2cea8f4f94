/*
 * Holds what the menu-bar icon shows in the variables of one closure, and builds the tray's state
 * from them whenever it is asked. Numbers come in two ways: setters store what is pushed in, and
 * refreshCounts asks on a slow timer, when the menu opens, when the window is hidden and when the
 * poller turns healthy. Each change tells the tray to refresh, which does nothing before start or
 * after tearDown, so values may be set at any time.
 */
import type { GatewayStatus } from "../../shared/hq.ts";
import { inBackground } from "../lib/in-background.ts";
import { quietInterval } from "../lib/timers.ts";
import type { HqTray } from "./hq-tray.ts";
import { type TrayState, trayStatus } from "./tray-menu.ts";

const TRAY_COUNTS_FALLBACK_MS = 600_000;
const TRAY_PHONES_MIN_GAP_MS = 60_000;

export type TrayService = ReturnType<typeof createTrayService>;

/** The icon in the menu bar with what it tells: the HQ's name, its state and who is there. */
export function createTrayService(deps: {
  readonly createTray: (state: () => TrayState, onMenuOpen: () => void) => HqTray;
  readonly hqName: () => Promise<string>;
  /** Whether that HQ is on another computer. */
  readonly isHqElsewhere: () => Promise<boolean>;
  /** Nothing when there is no HQ to ask. */
  readonly countAgents: () => Promise<number | undefined>;
  readonly countPhones: () => Promise<number>;
  readonly startBlocked: () => boolean;
  readonly isShuttingDown: () => boolean;
  readonly notify: (title: string, body: string) => void;
}) {
  let tray: HqTray | undefined;
  let stopCounting = () => {};
  let poller: GatewayStatus = "starting";
  let label = "This Mac";
  let isElsewhere = false;
  let agents = 0;
  let phones = 0;
  let restartToUpdate: (() => void) | undefined;
  // Minus infinity lets the first count pass the gap check, however early it comes.
  let phonesCountedAt = Number.NEGATIVE_INFINITY;
  let hideAnnounced = false;

  const state = (): TrayState => ({
    label,
    status: trayStatus(poller, { startBlocked: deps.startBlocked(), isElsewhere }),
    agents,
    phones: isElsewhere ? null : phones,
    restartToUpdate,
  });
  const refresh = () => tray?.refresh();

  /** Reads the name anew and answers it. */
  const refreshLabel = async (): Promise<string> => {
    label = await deps.hqName();
    isElsewhere = await deps.isHqElsewhere();
    refresh();
    return label;
  };

  /** A count that can't be read stays as it was. */
  const refreshCounts = async ({ force = false } = {}) => {
    if (deps.isShuttingDown() || poller !== "healthy") return;
    // Undefined, from a failure or for want of an HQ, keeps the old number, while a real 0
    // replaces it.
    agents = (await deps.countAgents().catch(() => undefined)) ?? agents;
    if (force || performance.now() - phonesCountedAt >= TRAY_PHONES_MIN_GAP_MS) {
      // Stamped before the await, so a menu opened at 0 s and again at 30 s asks for the phones
      // once, even if the first answer is slow. A failed count uses up the gap too.
      phonesCountedAt = performance.now();
      phones = await deps.countPhones().catch(() => phones);
    }
    refresh();
  };

  const announceHide = async () => {
    if (!hideAnnounced && state().status === "running") {
      // Set before the await, or a second hide during refreshLabel would notify again.
      hideAnnounced = true;
      await refreshLabel();
      try {
        deps.notify("orvanta HQ is running", label);
      } catch (error) {
        console.error("[tray] hide notification failed:", error);
      }
    }
    await tray?.pulse();
  };

  return {
    exists: () => tray !== undefined,
    start(): void {
      try {
        // If this throws, tray stays undefined and exists() answers false, but the counting and
        // the label go on.
        tray = deps.createTray(state, () => void refreshCounts());
      } catch (error) {
        console.error("[tray] could not create the menu-bar icon:", error);
      }
      stopCounting = quietInterval(() => void refreshCounts(), TRAY_COUNTS_FALLBACK_MS);
      void refreshLabel();
    },
    tearDown(): void {
      stopCounting();
      tray?.destroy();
      tray = undefined;
    },
    label: () => label,
    refreshLabel,
    pollerStatus: () => poller,
    setPollerStatus(status: GatewayStatus): void {
      poller = status;
      refresh();
      // The poller has to be set first, since refreshCounts gives up unless it is healthy.
      if (status === "healthy") void refreshCounts({ force: true });
    },
    setAgents(count: number): void {
      agents = count;
      refresh();
    },
    setPhones(count: number): void {
      phones = count;
      refresh();
    },
    offerUpdate(restart: () => void): void {
      restartToUpdate = restart;
      refresh();
    },
    /** The main window went into the tray: says so once in a run, and shows where each time. */
    onWindowHidden(): void {
      inBackground(announceHide(), "[tray] hide announce failed:");
      void refreshCounts();
    },
  };
}
