import { useNavigate } from "@tanstack/react-router";
import { useCallback, useLayoutEffect, useRef, useState } from "react";
import { createKeptPlace } from "../hq-state/kept-place.ts";
import { cx } from "../ui/cx.ts";
import { useOverflowFade } from "../ui/overflow-fade.ts";
import type { OfficeModel } from "./model/model.ts";
import { OfficeRoster } from "./roster/office-roster.tsx";
import { type Jump, OfficeScene } from "./scene/office-scene.tsx";
import { useOfficeStore } from "./store/office-store.ts";
import { useOfficeLayout } from "./use-office-layout.ts";

const place = createKeptPlace();

export function OfficeBody({ model }: { model: OfficeModel }) {
  const viewport = useRef<HTMLDivElement>(null);
  const layout = useOfficeLayout(viewport, model.characters.length);
  useLayoutEffect(() => place.keep(viewport.current), []);
  // biome-ignore lint/correctness/useExhaustiveDependencies: the room is as high as its layout
  useLayoutEffect(() => place.restore(viewport.current), [layout]);
  const more = useOverflowFade(viewport);
  const open = useOpenCharacter();
  const [jump, setJump] = useState<Jump | null>(null);
  const jumpTo = useCallback((agentId: string) => setJump({ agentId }), []);

  return (
    <>
      {/* A scroll bar for the moment until the room has followed a resize would be another resize. */}
      <div
        ref={viewport}
        className={cx(
          "min-h-0 flex-1",
          layout.scroll ? "overflow-y-auto overflow-x-hidden" : "overflow-clip",
        )}
      >
        <OfficeScene model={model} layout={layout} jump={jump} onOpen={open} />
      </div>
      {/* Laid over the room: behind a mask all of it would be drawn anew with every frame. */}
      {more && layout.scroll && (
        <div className="pointer-events-none relative -mt-4 h-4 shrink-0 bg-linear-to-t from-panel" />
      )}
      <OfficeRoster model={model} onJump={jumpTo} />
    </>
  );
}

/** Reads the model when it is called, so that it stays the same function for every character. */
function useOpenCharacter(): (agentId: string) => void {
  const navigate = useNavigate();
  return useCallback(
    (agentId) => {
      const { model, forgetOutcome } = useOfficeStore.getState();
      const character = model?.characters.find((one) => one.agentId === agentId);
      if (!model || !character) return;
      const { kind, conversationId, inboxItemId } = character.state;
      if (inboxItemId) {
        void navigate({ to: "/needs-you", hash: inboxItemId });
      } else if (conversationId !== null) {
        forgetOutcome(conversationId);
        void navigate({ to: "/chat", search: { agentId, conversationId, origin: "gateway" } });
      } else if (model.connection === "connected" && kind !== "disabled") {
        void navigate({ to: "/chat", search: { agentId } });
      } else {
        void navigate({ to: "/agents/$id", params: { id: agentId } });
      }
    },
    [navigate],
  );
}
