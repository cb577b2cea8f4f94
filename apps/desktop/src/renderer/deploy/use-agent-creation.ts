import { useNavigate } from "@tanstack/react-router";
import { type RefObject, useEffect, useLayoutEffect, useMemo } from "react";
import { useStore } from "zustand";
import { useAccountText } from "../account/use-account-text.ts";
import { type CreationState, useCreationDraft } from "../agent-parts/creation/creation-draft.ts";
import { isFocusLost } from "../hands/what-goes.ts";
import { type AgentCreation, createAgentCreation, type FocusPlace } from "./agent-creation.ts";

/** Ties the creation to the life of its page, and keeps the focus where the user has to act next. */
export function useAgentCreation(form: RefObject<HTMLElement | null>): AgentCreation {
  const account = useAccountText();
  const navigate = useNavigate();
  const creation = useMemo(() => createAgentCreation(navigate), [navigate]);

  // Before the first paint: another person never sees this one's draft.
  useLayoutEffect(() => creation.meet(account), [creation, account]);
  useLayoutEffect(() => creation.show(), [creation]);
  // biome-ignore lint/correctness/useExhaustiveDependencies: another person begins with a check of their own
  useEffect(() => creation.watchSetup(), [creation, account]);

  const wish = useStore(creation.view, (view) => view.focus);
  useEffect(() => {
    form.current?.querySelector<HTMLElement>(`[data-focus="${wish.place}"]`)?.focus();
  }, [wish, form]);

  const place = useCreationDraft(placeToAct);
  useEffect(() => {
    if (place) creation.focus(place);
  }, [place, creation]);

  // The first check may unlock a form that was another HQ's.
  const wasChecked = useStore(creation.view, ({ setup }) => setup !== null);
  useEffect(() => {
    if (wasChecked && isFocusLost()) creation.focus("name");
  }, [wasChecked, creation]);

  return creation;
}

function placeToAct({ phase, wrongField, request }: CreationState): FocusPlace | null {
  if (phase === "draft") return wrongField;
  if (phase === "uncertain") return "check-crewlet";
  return request ? null : "open-chat";
}
