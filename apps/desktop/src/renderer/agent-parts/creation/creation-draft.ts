import { draftKey, keepDraft, readDraft } from "../../drafts/drafts.ts";
import { createHqStore } from "../../lib/hq-store.ts";
import { ALL_TOOL_IDS } from "../tools/tool-table.ts";
import { isAnotherPerson } from "./creation-target.ts";

export interface CreationDraft {
  readonly name: string;
  readonly model: string;
  /** These two are for display only. */
  readonly modelLabel: string;
  readonly modelProvider: string;
  readonly fallbackModels: readonly string[];
  readonly systemPrompt: string;
  readonly tools: readonly string[];
  /** Empty: the HQ chooses the folder. */
  readonly workspace: string;
}

/** What the user can change where the draft is refused. */
export type DraftField = "name" | "model" | "fallbacks";

export interface CreationState {
  /** The target that the draft was made for, and the sign-in that made it. */
  readonly scope: string | null;
  readonly account: string | null;
  readonly draft: CreationDraft;
  /** In "chat-…" the agent exists; in "uncertain" it was asked for and no answer came. */
  readonly phase:
    | "draft"
    | "submitting"
    | "chat-pending"
    | "chat-ready"
    | "chat-error"
    | "uncertain";
  readonly createdId: string | null;
  readonly conversationId: string | null;
  /** Every attempt at the first chat sends the same, so that the HQ makes only one. */
  readonly conversationRequestId: string | null;
  /** The user has looked at the list of agents since the outcome became uncertain. */
  readonly crewletChecked: boolean;
  readonly previousUncertainDraft: CreationDraft | null;
  readonly error: string | null;
  /** The field that the error is about. */
  readonly wrongField: DraftField | null;
  /** The token of the operation that owns the store now. */
  readonly request: symbol | null;
}

const emptyDraft: CreationDraft = {
  name: "",
  model: "",
  modelLabel: "",
  modelProvider: "",
  fallbackModels: [],
  systemPrompt: "",
  tools: ALL_TOOL_IDS,
  workspace: "",
};

export const NO_ERROR = { error: null, wrongField: null };

/** The agent that is being made. It outlives its page, so that no outcome is lost by leaving. */
export const useCreationDraft = createHqStore<CreationState>(() => ({
  scope: null,
  account: null,
  draft: emptyDraft,
  phase: "draft",
  createdId: null,
  conversationId: null,
  conversationRequestId: null,
  crewletChecked: false,
  previousUncertainDraft: null,
  error: null,
  wrongField: null,
  request: null,
}));

export function updateCreationDraft(patch: Partial<CreationDraft>): void {
  useCreationDraft.setState(({ draft }) => ({ draft: { ...draft, ...patch }, ...NO_ERROR }));
}

export function resetCreationDraft(
  scope: string | null = null,
  account: string | null = null,
): void {
  useCreationDraft.setState({ ...useCreationDraft.getInitialState(), scope, account });
}

/** What this person typed for this HQ before it changed or the page began anew. */
export function keptCreationDraft(account: string): Partial<CreationState> {
  const kept = readDraft(keptKey(), NOTHING_KEPT);
  if (kept === NOTHING_KEPT || isAnotherPerson(kept.account, account)) return {};
  // A draft that was sent may have become an agent, so it is only shown.
  if (kept.wasSent) return { previousUncertainDraft: kept.draft };
  const typedSince = Object.entries(textsOf(useCreationDraft.getState().draft));
  return { draft: { ...kept.draft, ...Object.fromEntries(typedSince.filter(([, text]) => text)) } };
}

const NOTHING_KEPT = { account: "", wasSent: false, draft: emptyDraft };

const keptKey = () => draftKey("hq", "new agent");

const textsOf = ({ name, systemPrompt, workspace }: CreationDraft) => ({
  name,
  systemPrompt,
  workspace,
});

useCreationDraft.subscribe(({ scope, account, phase, createdId, draft }) => {
  if (scope === null) return;
  const isKept = createdId === null && Object.values(textsOf(draft)).some(Boolean);
  keepDraft(
    keptKey(),
    isKept ? { account: account ?? "", wasSent: phase !== "draft", draft } : undefined,
  );
});
