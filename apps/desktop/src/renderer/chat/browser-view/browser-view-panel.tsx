import { Globe, MonitorOff } from "lucide-react";
import { useEffect, useLayoutEffect, useMemo, useRef } from "react";
import type { ConversationKey } from "../../chat-state/conversation-keys.ts";
import { Badge } from "../../ui/badge.tsx";
import { Button } from "../../ui/button.tsx";
import { cx } from "../../ui/cx.ts";
import { Kbd } from "../../ui/kbd.tsx";
import { Notice } from "../../ui/notice.tsx";
import { Reading } from "../../ui/read-state.tsx";
import { SidePanel } from "../../ui/side-panel.tsx";
import { panelsOverlay } from "../work-panels/panel-column.ts";
import { canvasInput } from "./canvas-input.ts";
import { readWriting } from "./read-writing.ts";
import { useBrowserView } from "./use-browser-view.ts";
import { hasControl, type ViewerState } from "./viewer-controller.ts";

const STOP_REASON = {
  client: "(you closed it)",
  replaced: "(opened somewhere else)",
  session_closed: "(the browser closed)",
  socket_closed: "(connection lost)",
};

interface BrowserViewPanelProps {
  chat: ConversationKey;
  onClose: () => void;
}

/** The agent's browser as it is right now. The user drives it when the agent hands it over. */
export function BrowserViewPanel({ chat, onClose }: BrowserViewPanelProps) {
  const panel = useRef<HTMLElement>(null);
  const canvas = useRef<HTMLCanvasElement>(null);
  const { state, controller } = useBrowserView(chat, canvas);
  const { phase, url, title, dialog, width, height } = state;
  const isDriving = hasControl(state);
  // It covers the button that opened it.
  useEffect(() => {
    if (panelsOverlay()) panel.current?.focus();
  }, []);
  const input = useMemo(
    () =>
      controller && canvasInput(controller, () => panel.current?.querySelector("button")?.focus()),
    [controller],
  );
  useEffect(() => {
    if (!isDriving || !controller || !canvas.current) return;
    return readWriting(canvas.current, controller.text);
  }, [isDriving, controller]);
  // Passwords are typed into the agent's browser. When it ends in the middle of one, the rest must not go
  // to the message box.
  useLayoutEffect(() => {
    if (phase !== "live" && document.activeElement === canvas.current) panel.current?.focus();
  }, [phase]);

  return (
    <SidePanel
      ref={panel}
      tabIndex={-1}
      label="Browser"
      title={
        <>
          Browser <span className="ml-1 font-normal text-ink-muted">{title}</span>
        </>
      }
      actions={
        phase === "live" && (
          <span role="status" className="flex">
            <Badge tone={isDriving ? "good" : "neutral"}>
              {isDriving ? "You have control" : "Agent is driving"}
            </Badge>
          </span>
        )
      }
      closeLabel="Close browser view"
      onClose={onClose}
    >
      <div className="flex min-h-0 flex-1 flex-col gap-3 overflow-y-auto p-4">
        {url && (
          <p
            title={url}
            className="flex h-7 shrink-0 items-center gap-2 rounded-control bg-canvas px-2.5 text-ink-muted text-small ring-1 ring-line ring-inset"
          >
            <Globe className="size-3.5 shrink-0 text-ink-faint" />
            <Address url={url} />
          </p>
        )}
        {phase === "starting" && (
          <div className="m-auto">
            <Reading>Connecting to the browser…</Reading>
          </div>
        )}
        {phase === "live" && dialog !== undefined && (
          <Notice tone="warn" role="status">
            The page is showing a dialog: "{dialog}"
          </Notice>
        )}
        {/* Always there: a page that stands still sends one picture, and that may come at once. */}
        <canvas
          ref={canvas}
          hidden={phase !== "live"}
          aria-label="Live browser view"
          aria-disabled={!isDriving}
          tabIndex={0}
          style={{ aspectRatio: `${width} / ${height}` }}
          className={cx(
            "w-full shrink-0 touch-none rounded-control bg-canvas ring-1 ring-line",
            !isDriving && "cursor-not-allowed",
          )}
          {...(isDriving && input)}
        />
        {isDriving && (
          <p className="text-center text-ink-faint text-small">
            Click the page to type in it. <Kbd>⇧ Esc</Kbd> gives the keyboard back.
          </p>
        )}
        {(phase === "stopped" || phase === "error") && (
          <div className="m-auto flex flex-col items-center gap-3 text-center">
            <MonitorOff className="size-6 text-ink-faint" />
            <p role="status" className="wrap-anywhere text-ink-muted">
              {endOf(state)}
            </p>
            <Button onClick={onClose}>Close</Button>
          </div>
        )}
      </div>
    </SidePanel>
  );
}

/**
 * The end of a host tells whose it is, and the user may be about to type a password there: so a long
 * one is cut at its beginning, and only after the rest of the address.
 */
function Address({ url }: { url: string }) {
  const { protocol, host, pathname, search, hash } = URL.parse(url) ?? {};
  if (!host) return <span className="truncate">{url}</span>;
  return (
    <span className="flex min-w-0">
      <span>{`${protocol}//`}</span>
      <span dir="rtl" className="truncate text-ink">
        <bdi dir="ltr">{host}</bdi>
      </span>
      <span className="shrink-9999 truncate">{`${pathname}${search}${hash}`}</span>
    </span>
  );
}

const endOf = ({ phase, error, reason }: ViewerState): string | undefined =>
  phase === "error" ? error : `Live view ended. ${reason ? STOP_REASON[reason] : ""}`.trim();
