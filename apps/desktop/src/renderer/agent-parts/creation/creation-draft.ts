import { draftKey, keepDraft, readDraft } from "../../drafts/drafts.ts";
import { createHqStore } from "../../lib/hq-store.ts";
import { ALL_TOOL_IDS } from "../tools/tool-table.ts";
import { isAnotherPerson } from "./creation-target.ts";

const EMPTY_DRAFT = {
  name: "",
  model: "",
  /** These two are for display only. */
  modelLabel: "",
  modelProvider: "",
  fallbackModels: [] as readonly string[],
  systemPrompt: "",
  tools: ALL_TOOL_IDS,
  /** Empty: the HQ chooses the folder. */
  workspace: "",
};
export type CreationDraft = Readonly<typeof EMPTY_DRAFT>;

/** What the user can change where the draft is refused. */
export type DraftField = "name" | "model" | "fallbacks";

/** In "chat-…" the agent exists; in "uncertain" it was asked for and no answer came. */
type CreationPhase =
  "draft" | "submitting" | "chat-pending" | "chat-ready" | "chat-error" | "uncertain";

export const NO_ERROR = {
  error: null as string | null,
  /** The field that the error is about. */
  wrongField: null as DraftField | null,
};

const NOT_BEGUN = {
  /** The target that the draft was made for, and the sign-in that made it. */
  scope: null as string | null,
  account: null as string | null,
  draft: EMPTY_DRAFT as CreationDraft,
  phase: "draft" as CreationPhase,
  createdId: null as string | null,
  conversationId: null as string | null,
  /** Every attempt at the first chat sends the same, so that the HQ makes only one. */
  conversationRequestId: null as string | null,
  /** The user has looked at the list of agents since the outcome became uncertain. */
  crewletChecked: false,
  previousUncertainDraft: null as CreationDraft | null,
  ...NO_ERROR,
  /** The token of the operation that owns the store now. */
  request: null as symbol | null,
};
export type CreationState = Readonly<typeof NOT_BEGUN>;

/** The agent that is being made. It outlives its page, so that no outcome is lost by leaving. */
export const useCreationDraft = createHqStore<CreationState>(() => NOT_BEGUN);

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

const NOTHING_KEPT = { account: "", wasSent: false, draft: EMPTY_DRAFT };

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
