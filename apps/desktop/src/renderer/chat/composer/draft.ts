import { createStore, type StoreApi } from "zustand/vanilla";
import type { DeliveryBehavior, MobileImage } from "../../../shared/chat-frames.ts";
import { ipcErrorMessage } from "../../lib/ipc-error.ts";
import type { DeliveryChoicePrompt } from "./delivery-choice.ts";
import {
  attachmentFromFile,
  type ImageAttachment,
  mobileImage,
  tooManyImagesMessage,
  validateImageFile,
  validateImageGroup,
} from "./images.ts";

/** The command with which a draft left. The HQ runs a repeat of it only once. */
export interface SentCommand {
  /** The draft as it was then: what is written behind it while it is on its way is another message. */
  readonly text: string;
  readonly behavior: "send" | DeliveryBehavior;
  /** Of the message itself: its run's for one that was sent, its input's for one that was queued. */
  readonly inputId: string;
  readonly commandId: string;
  readonly activeTurnId: string | null;
}

/** A message that is being written: in the message box, or once more in the queue. */
export interface ComposerDraft {
  readonly text: string;
  readonly images: readonly ImageAttachment[];
  /** Grows with every change, so that an answer from the HQ can tell what it is about. */
  readonly revision: number;
  /** How many files are being read. */
  readonly reading: number;
  readonly imageProblem: string | null;
  readonly isSending: boolean;
  readonly failure: string | null;
  /** The user is asked how it reaches the running reply. */
  readonly choice: DeliveryChoicePrompt | null;
  /** Once the draft may have left, until the outcome is known. */
  readonly sentAs: SentCommand | null;
  /** An input method is writing a word into the draft's field: it would come twice if that changed. */
  readonly isComposing: boolean;
}

export type DraftStore = StoreApi<ComposerDraft>;

export interface Payload {
  readonly text: string;
  readonly images?: readonly MobileImage[];
}

export const createDraft = (text = "", images: readonly ImageAttachment[] = []): DraftStore =>
  createStore<ComposerDraft>()(() => ({
    text,
    images,
    revision: 0,
    reading: 0,
    imageProblem: null,
    isSending: false,
    failure: null,
    choice: null,
    sentAs: null,
    isComposing: false,
  }));

export function writeText(draft: DraftStore, text: string): void {
  const { isSending, sentAs } = draft.getState();
  const goesOn = isSending && sentAs !== null && text.startsWith(sentAs.text);
  updateDraft(draft, { text, sentAs: goesOn ? sentAs : null });
}

export const removeImage = (draft: DraftStore, id: string): void =>
  updateDraft(draft, {
    images: draft.getState().images.filter((image) => image.id !== id),
    imageProblem: null,
  });

/** Takes out what has been sent, at the draft's beginning. What was written behind it stays. */
export function takeSent(draft: DraftStore, sent: Pick<ComposerDraft, "text" | "images">): void {
  const { text, images, isComposing } = draft.getState();
  if (isComposing) {
    const stop = draft.subscribe((now) => {
      if (now.isComposing) return;
      stop();
      takeSent(draft, sent);
    });
    return;
  }
  if (!text.startsWith(sent.text)) return;
  updateDraft(draft, {
    text: text.slice(sent.text.length).trimStart(),
    images: images.filter((image) => !sent.images.includes(image)),
    imageProblem: null,
    failure: null,
  });
}

/** Puts one draft behind what another one holds already. */
export function addDraft(draft: DraftStore, other: DraftStore): void {
  const [first, second] = [draft.getState(), other.getState()];
  updateDraft(draft, {
    text: [first.text, second.text].filter(Boolean).join("\n\n"),
    images: [...first.images, ...second.images],
  });
}

function updateDraft(draft: DraftStore, changes: Partial<ComposerDraft>): void {
  draft.setState(({ revision }) => ({ sentAs: null, ...changes, revision: revision + 1 }));
}

/** From then on the draft goes out as a whole: only as it was before is it the same command again. */
export const endSending = (draft: DraftStore): void =>
  draft.setState(({ text, sentAs }) => ({
    isSending: false,
    sentAs: sentAs?.text === text ? sentAs : null,
  }));

/** Whether the draft holds something that may go out. */
export const isComplete = (draft: ComposerDraft, maxImages: number): boolean =>
  (draft.text.trim() !== "" || draft.images.length > 0) &&
  draft.reading === 0 &&
  validateImageGroup(draft.images, maxImages) === null;

export const payloadFromDraft = ({
  text,
  images,
}: Pick<ComposerDraft, "text" | "images">): Payload => ({
  text: text.trim(),
  ...(images.length > 0 && {
    images: images.map(mobileImage),
  }),
});

export type Sent =
  | {
      readonly ok: true;
      /** Nothing was written or attached meanwhile, nor is a picture still being read. */
      readonly isUnchanged: boolean;
      /** What was sent still stands there, with what was written meanwhile behind it. */
      readonly goesOn: boolean;
    }
  | { readonly ok: false; readonly failure: unknown };

/** Sends what the draft holds now. What the user writes meanwhile stays, whatever the outcome. */
export async function sendDraft(
  draft: DraftStore,
  send: (payload: Payload) => Promise<unknown>,
): Promise<Sent> {
  const sent = draft.getState();
  draft.setState({ isSending: true, failure: null });
  let goesOn = true;
  const stopWatching = draft.subscribe(({ text }) => {
    goesOn &&= text.startsWith(sent.text);
  });
  try {
    await send(payloadFromDraft(sent));
    const { revision, reading } = draft.getState();
    return { ok: true, isUnchanged: revision === sent.revision && reading === 0, goesOn };
  } catch (failure) {
    return { ok: false, failure };
  } finally {
    stopWatching();
    endSending(draft);
  }
}

/** Adds files in their order. A file that can't be taken is explained and doesn't stop the others. */
export async function addImageFiles(
  draft: DraftStore,
  files: readonly File[],
  maxImages: number,
): Promise<void> {
  const explain = (imageProblem: string | null) => draft.setState({ imageProblem });
  explain(null);
  for (const file of files) {
    const problem = validateImageFile(file);
    if (problem) {
      explain(problem);
      continue;
    }
    const { images, reading } = draft.getState();
    if (images.length + reading >= maxImages) {
      explain(tooManyImagesMessage(maxImages));
      return;
    }
    draft.setState({ reading: reading + 1 });
    try {
      add(draft, await attachmentFromFile(file), maxImages);
    } catch (failure) {
      explain(ipcErrorMessage(failure));
    }
    draft.setState((state) => ({ reading: state.reading - 1 }));
  }
}

function add(draft: DraftStore, image: ImageAttachment, maxImages: number): void {
  // Others may have been added while this one was read.
  const images = [...draft.getState().images, image];
  const imageProblem = validateImageGroup(images, maxImages);
  if (imageProblem) draft.setState({ imageProblem });
  else updateDraft(draft, { images });
}
