import { createStore, type StoreApi } from "zustand/vanilla";
import type { DeliveryBehavior, MobileImage } from "../../../shared/chat-frames.ts";
import { ipcErrorMessage } from "../../lib/ipc-error.ts";
import { isSameList } from "../../lib/reuse.ts";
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
  readonly behavior: "send" | DeliveryBehavior;
  /** Of the message itself: its run's for one that was sent, its input's for one that was queued. */
  readonly inputId: string;
  readonly commandId: string;
  readonly activeTurnId: string | null;
}

export interface Message {
  readonly text: string;
  readonly images: readonly ImageAttachment[];
}

/** A message that has left its draft, or was about to. */
export interface SentMessage extends Message {
  readonly command: SentCommand;
  /** Null for a message that its own id tells from any other. */
  readonly olderTwins: OlderTwins | null;
  /** A try before this one that may still get there too. */
  readonly earlier?: SentMessage | null;
}

/** The inputs with the same text that the HQ had before. */
export interface OlderTwins {
  /** The messages that some of them are by now. */
  readonly messages: readonly string[];
  /** Those that still wait. */
  readonly inputs: readonly string[];
}

/** A message that is being written: in the message box, or once more in the queue. */
export interface ComposerDraft extends Message {
  readonly id: string;
  /** Grows with every change, so that an answer from the HQ can tell what it is about. */
  readonly revision: number;
  /** How many files are being read. */
  readonly reading: number;
  readonly imageProblem: string | null;
  readonly isSending: boolean;
  readonly failure: string | null;
  /** The user is asked how it reaches the running reply. */
  readonly choice: DeliveryChoicePrompt | null;
  /** What the draft still begins with, although it may have left, until the outcome is known. */
  readonly sent: SentMessage | null;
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
    id: crypto.randomUUID(),
    text,
    images,
    revision: 0,
    reading: 0,
    imageProblem: null,
    isSending: false,
    failure: null,
    choice: null,
    sent: null,
    isComposing: false,
  }));

export const writeText = (draft: DraftStore, text: string): void => updateDraft(draft, { text });

export const removeImage = (draft: DraftStore, id: string): void =>
  updateDraft(draft, {
    images: draft.getState().images.filter((image) => image.id !== id),
    imageProblem: null,
  });

/** Notes what leaves now, unless something else stands in its place by then. */
export const noteSent = (draft: DraftStore, sent: SentMessage | null): void =>
  draft.setState(({ text }) => ({ sent: sent && text.startsWith(sent.text) ? sent : null }));

/** The command with which the whole draft may have left. */
export const sentAs = ({ text, images, sent }: ComposerDraft): SentCommand | null =>
  sent?.text === text && isSameList(sent.images, images) ? sent.command : null;

/** What was written behind a message that has left; null where that was changed itself. */
export const restBehind = (sent: Message, { text, images }: Message): Message | null =>
  text.startsWith(sent.text)
    ? {
        text: text.slice(sent.text.length).trimStart(),
        images: images.filter((image) => !sent.images.includes(image)),
      }
    : null;

/** Takes out what has arrived. What was written behind it stays. */
export function takeSent(draft: DraftStore): void {
  const { sent } = draft.getState();
  if (!sent) return;
  if (draft.getState().isComposing) draft.setState({ sent: null });
  onceWordIsWritten(draft, () => {
    const rest = restBehind(sent, draft.getState());
    if (rest) updateDraft(draft, { ...rest, sent: null, imageProblem: null, failure: null });
    else draft.setState({ sent: null });
  });
}

/** Puts a message behind what a draft holds already. */
export function addMessage(draft: DraftStore, { text, images }: Message): void {
  onceWordIsWritten(draft, () => {
    const first = draft.getState();
    updateDraft(draft, {
      text: [first.text, text].filter(Boolean).join("\n\n"),
      images: [...first.images, ...images],
    });
  });
}

function onceWordIsWritten(draft: DraftStore, change: () => void): void {
  if (!draft.getState().isComposing) {
    change();
    return;
  }
  const stop = draft.subscribe(({ isComposing }) => {
    if (isComposing) return;
    stop();
    change();
  });
}

/** Whoever takes back the last letters may write them again; another text is another message. */
const isSameBeginning = (sent: string, text: string): boolean =>
  text.startsWith(sent) || (text !== "" && sent.startsWith(text));

function updateDraft(draft: DraftStore, changes: Partial<ComposerDraft>): void {
  draft.setState(({ revision, text, sent }) => ({
    sent: sent && isSameBeginning(sent.text, changes.text ?? text) ? sent : null,
    ...changes,
    revision: revision + 1,
  }));
}

/** Whether the draft holds something that may go out. */
export const isComplete = (draft: ComposerDraft, maxImages: number): boolean =>
  (draft.text.trim() !== "" || draft.images.length > 0) &&
  draft.reading === 0 &&
  validateImageGroup(draft.images, maxImages) === null;

export const payloadFromDraft = ({ text, images }: Message): Payload => ({
  text: text.trim(),
  ...(images.length > 0 && {
    images: images.map(mobileImage),
  }),
});

type Outcome =
  | {
      readonly ok: true;
      /** Nothing was written or attached meanwhile, nor is a picture still being read. */
      readonly isUnchanged: boolean;
    }
  | { readonly ok: false; readonly failure: unknown };

/** Sends what the draft holds now. What the user writes meanwhile stays, whatever the outcome. */
export async function sendDraft(
  draft: DraftStore,
  send: (payload: Payload) => Promise<unknown>,
): Promise<Outcome> {
  const sent = draft.getState();
  draft.setState({ isSending: true, failure: null });
  try {
    await send(payloadFromDraft(sent));
    const { revision, reading } = draft.getState();
    return { ok: true, isUnchanged: revision === sent.revision && reading === 0 };
  } catch (failure) {
    return { ok: false, failure };
  } finally {
    draft.setState({ isSending: false });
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
