import type { UseNavigateResult } from "@tanstack/react-router";
import { createStore } from "zustand";
import { createLatest } from "../../shared/latest.ts";
import {
  type DraftField,
  keptCreationDraft,
  resetCreationDraft,
  updateCreationDraft,
  useCreationDraft,
} from "../agent-parts/creation/creation-draft.ts";
import {
  isAnotherPerson,
  personOf,
  readCreationTarget,
} from "../agent-parts/creation/creation-target.ts";
import { BROWSER_TOOL } from "../agent-parts/tools/tool-table.ts";
import { type Failure, failureOf } from "../asking/ipc-error.ts";
import { lacksBrowser } from "../hq-state/browser-store.ts";
import { api } from "../lib/api.ts";
import { withPrimary } from "../providers/model-chain.ts";
import { commaList } from "../words/comma-list.ts";
import { type CreationPage, noteLeaving, retryChat, submitDraft } from "./creation-protocol.ts";
import { type CreationModel, type CreationSetup, readCreationSetup } from "./creation-setup.ts";

/** The controls that the page moves the focus to, by their `data-focus`. */
export type FocusPlace = DraftField | "open-chat" | "check-crewlet";

/** What begins anew whenever the page is shown. */
interface CreationView {
  readonly setup: CreationSetup | null;
  readonly checking: boolean;
  readonly setupError: Failure | null;
  readonly showBrowserConsent: boolean;
  readonly picker: boolean;
  readonly advanced: boolean;
  /** The fallback field as it was typed; null shows the draft's list. */
  readonly fallbackText: string | null;
  /** A new record for every wish. */
  readonly focus: { readonly place: FocusPlace };
}

export type AgentCreation = ReturnType<typeof createAgentCreation>;

const stored = useCreationDraft.getState;

/** All that the page "Create agent" can do while it is shown. */
export function createAgentCreation(navigate: UseNavigateResult<string>) {
  let account = "";
  const view = createStore<CreationView>()(() => ({
    setup: null,
    checking: true,
    setupError: null,
    showBrowserConsent: false,
    picker: false,
    advanced: false,
    fallbackText: null,
    focus: { place: "name" },
  }));
  let isShown = false;
  const loads = createLatest();

  const focus = (place: FocusPlace) =>
    view.setState({ focus: { place }, ...(place === "fallbacks" && { advanced: true }) });

  const page: CreationPage = {
    isShown: () => isShown,
    showSetup: (setup) => view.setState({ setup }),
    showChat: (agentId, conversationId) =>
      navigate({ to: "/chat", search: { agentId, conversationId, origin: "gateway" } }),
  };

  async function isStillTarget(scope: string | null): Promise<boolean> {
    const target = await readCreationTarget().catch(() => null);
    return isShown && target?.scope === scope;
  }

  async function load(refresh = false) {
    const { isLast } = loads.begin();
    view.setState({ checking: true, setupError: null });
    try {
      const { scope } = await readCreationTarget();
      if (isLast()) adoptScope(scope);
      const setup = await readCreationSetup(refresh);
      if (isLast()) adopt(setup);
    } catch (failure) {
      if (!isLast()) return;
      view.setState({ setup: null, checking: false, setupError: failureOf(failure) });
    }
  }

  /** Brings back what was typed for this HQ, before the HQ has answered anything. */
  function adoptScope(scope: string) {
    if (stored().scope === null)
      useCreationDraft.setState({ scope, ...keptCreationDraft(account) });
  }

  function adopt(setup: CreationSetup) {
    const { scope, models, defaults, status } = setup;
    adoptScope(scope);
    if (stored().scope !== scope) {
      resetCreationDraft(scope, account);
      view.setState({ fallbackText: null, showBrowserConsent: false });
    }
    if (status === "ready" && !stored().draft.model) {
      const { model, fallbackModels } = defaults;
      const chosen = models.find(({ value }) => value === model);
      const isTyped = view.getState().fallbackText !== null;
      if (chosen) updateCreationDraft({ ...asDraft(chosen), ...(!isTyped && { fallbackModels }) });
    }
    const isNewTarget = view.getState().setup?.scope !== scope;
    view.setState({ setup, checking: false });
    if (isNewTarget && stored().phase === "draft") offerBrowserConsent();
  }

  async function offerBrowserConsent() {
    const { scope, draft } = stored();
    if (!draft.tools.includes(BROWSER_TOOL)) return;
    if ((await lacksBrowser()) && (await isStillTarget(scope))) {
      view.setState({ showBrowserConsent: true });
    }
  }

  return {
    view,
    focus,
    load,
    retryChat: () => retryChat(page),

    /** Who is signed in now, or nobody yet. Only another person starts afresh. */
    meet(next: string) {
      account = next;
      if (isAnotherPerson(stored().account, account)) {
        resetCreationDraft(null, account);
        view.setState(view.getInitialState());
      } else if (personOf(account)) {
        useCreationDraft.setState({ account });
      }
    },

    /** The answer says that the page was left. */
    show() {
      isShown = true;
      return () => {
        isShown = false;
        loads.begin();
        noteLeaving();
      };
    },

    /** Checks now, and whenever the answer may have changed, until the answer is called. */
    watchSetup() {
      const check = () => void load();
      check();
      const stop = api.gatewayOnStatus(check);
      window.addEventListener("focus", check);
      return () => {
        stop();
        window.removeEventListener("focus", check);
      };
    },

    async submit() {
      const { setup } = view.getState();
      const { request, phase, draft } = stored();
      if (request || phase !== "draft" || !setup) return;
      if (draft.name.trim()) return submitDraft(page, setup.scope);
      useCreationDraft.setState({ error: "Enter an agent name.", wrongField: "name" });
      focus("name");
    },

    async viewAgent(browser = false) {
      const { createdId, scope } = stored();
      const isUntouched = () => stored().createdId === createdId && !stored().request;
      if (!createdId || !isUntouched() || !(await isStillTarget(scope)) || !isUntouched()) return;
      const search = browser ? { newBrowserTool: true as const } : {};
      await navigate({ to: "/agents/$id", params: { id: createdId }, search });
      if (isUntouched()) resetCreationDraft();
    },

    async checkCrewlet() {
      const { scope } = stored();
      await navigate({ to: "/agents" });
      if (stored().scope === scope && stored().phase === "uncertain") {
        useCreationDraft.setState({ crewletChecked: true });
      }
    },

    startNewDraft() {
      const { phase, crewletChecked, request, scope, draft } = stored();
      if (phase !== "uncertain" || !crewletChecked || request) return;
      resetCreationDraft(scope, account);
      useCreationDraft.setState({ previousUncertainDraft: draft });
      view.setState({ picker: false, fallbackText: null, showBrowserConsent: false });
      focus("name");
      offerBrowserConsent();
      load();
    },

    closePicker() {
      view.setState({ picker: false });
      focus("model");
    },

    selectModel(model: CreationModel) {
      const { fallbackModels } = withPrimary(stored().draft, model.value);
      view.setState({ fallbackText: null });
      updateCreationDraft({ ...asDraft(model), fallbackModels });
    },

    typeFallbacks(text: string) {
      const { model } = stored().draft;
      view.setState({ fallbackText: text });
      updateCreationDraft({ fallbackModels: commaList(text).filter((id) => id !== model) });
    },

    chooseTools(tools: readonly string[]) {
      const hadBrowser = stored().draft.tools.includes(BROWSER_TOOL);
      updateCreationDraft({ tools });
      if (!tools.includes(BROWSER_TOOL)) view.setState({ showBrowserConsent: false });
      else if (!hadBrowser) offerBrowserConsent();
    },

    async browseWorkspace() {
      const { scope } = stored();
      const workspace = await api.dialogOpenDirectory().catch(() => null);
      if (workspace && isShown && stored().scope === scope) {
        updateCreationDraft({ workspace });
      }
    },
  };
}

const asDraft = ({ value, label, providerLabel }: CreationModel) => ({
  model: value,
  modelLabel: label,
  modelProvider: providerLabel,
});
