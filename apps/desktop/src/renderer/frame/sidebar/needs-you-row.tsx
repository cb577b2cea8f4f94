import { useNavigate, useRouterState } from "@tanstack/react-router";
import { Bell } from "lucide-react";
import { useEffect, useEffectEvent } from "react";
import { ACCOUNTS_CHANGED_EVENT } from "../../../shared/connected-accounts.ts";
import { letter } from "../../../shared/shortcuts.ts";
import { whileSeen } from "../../asking/while-seen.ts";
import { onChatChanges } from "../../chat-state/chat-changes.ts";
import { isChord } from "../../hands/is-chord.ts";
import { isComposing } from "../../hands/is-composing.ts";
import { useAgentsStore } from "../../hq-state/agents-store.ts";
import { onHqChange } from "../../hq-state/hq-events.ts";
import { createNeedsYouNudge } from "../../hq-state/needs-you-nudge.ts";
import { useNeedsYouStore, visibleNeedsYou } from "../../hq-state/needs-you-store.ts";
import { expandSidebarBesideScreen } from "../../lib/ui-store.ts";
import { cx } from "../../ui/cx.ts";
import { navRowClass } from "../../ui/nav-row.ts";
import { Tooltip } from "../../ui/tooltip.tsx";
import { plural } from "../../words/plural.ts";

const GO_THERE = letter("j");
const NEEDS_YOU_POLL_MS = 30_000;
const READ_AGAIN_MS = 5000;
const NEWS = ["needs-you:changed", ACCOUNTS_CHANGED_EVENT, "conversation:changed"];

/** How many things wait for the user, and the way to them. */
export function NeedsYouRow({ collapsed }: { collapsed: boolean }) {
  const count = useNeedsYouStore(({ items, snoozedUntil, available }) =>
    available ? visibleNeedsYou(items, snoozedUntil).length : 0,
  );
  // What can't be read may hold more than nothing.
  const hasFailed = useNeedsYouStore(({ error }) => error !== null);
  const isShown = count > 0 || hasFailed;
  const navigate = useNavigate();
  const current = useRouterState({ select: ({ location }) => location.pathname === "/needs-you" });
  useFreshNeedsYou();

  const open = () => {
    expandSidebarBesideScreen();
    navigate({ to: "/needs-you" });
  };

  const onKeyDown = useEffectEvent((event: KeyboardEvent) => {
    if (isComposing(event)) return;
    const { metaKey, ctrlKey, altKey } = event;
    if (!isChord(event, GO_THERE) || !(metaKey || ctrlKey) || altKey) return;
    if (!isShown) return;
    event.preventDefault();
    useNeedsYouStore.getState().requestFocusNext();
    if (!current) navigate({ to: "/needs-you" });
  });
  useEffect(() => {
    window.addEventListener("keydown", onKeyDown);
    return () => window.removeEventListener("keydown", onKeyDown);
  }, []);

  if (!isShown) return null;
  const name = `Needs you, ${count > 0 ? plural(count, "item") : "could not be read"}`;
  return (
    <Tooltip text={collapsed ? name : "Needs you (⌘J)"} side="right">
      <button
        type="button"
        aria-label={name}
        aria-current={current ? "page" : undefined}
        onClick={open}
        className={navRowClass(collapsed)}
      >
        <Bell />
        {!collapsed && <span className="flex-1 truncate text-left">Needs you</span>}
        <span
          // As decoration: the button's name says it in words.
          data-count={count > 0 ? count : "?"}
          className={cx(
            "min-w-4 rounded-full bg-brand px-1 text-center font-semibold text-micro text-on-brand tabular-nums before:content-[attr(data-count)]",
            collapsed && "absolute top-0.5 ring-2 ring-panel",
            // Three digits would reach beyond the narrow sidebar, which then scrolls sideways.
            collapsed && (count > 99 ? "-right-2" : "left-5"),
          )}
        />
      </button>
    </Tooltip>
  );
}

/** A chat that comes to rest may ask something; a deleted agent asks nothing. */
function useFreshNeedsYou() {
  const pollMs = useNeedsYouStore(({ error }) => (error ? READ_AGAIN_MS : NEEDS_YOU_POLL_MS));

  useEffect(
    () =>
      useAgentsStore.subscribe(({ agents }, before) => {
        if (agents.length < before.agents.length) load();
      }),
    [],
  );
  useEffect(() => whileSeen(load, pollMs), [pollMs]);

  useEffect(() => {
    const { nudge, cancel } = createNeedsYouNudge();
    const isSeen = !document.hidden;
    const stopChanges = onChatChanges((changes, isFirstList) => {
      // The start has asked too, but a page that nobody saw hears only now what has happened since.
      if (isFirstList && isSeen) return;
      const { items } = useNeedsYouStore.getState();
      // A reply that begins only matters where it answers the user's answer.
      const matters = changes.some(
        ({ now }) =>
          now?.status !== "running" ||
          items.some(({ conversationId }) => conversationId === now.id),
      );
      if (matters) nudge();
    });
    // No chat's row changes when a held action is answered, an account is signed in again or a thread
    // is closed, nor when an agent asks in the middle of a reply.
    const stopEvents = onHqChange(NEWS, (told) => {
      const { items } = useNeedsYouStore.getState();
      const changed = told?.conversationId;
      if (!changed || items.some(({ conversationId }) => conversationId === changed)) nudge();
    });
    return () => {
      cancel();
      stopChanges();
      stopEvents();
    };
  }, []);
}

const load = (): void => void useNeedsYouStore.getState().load();
