import { createStore, type StoreApi } from "zustand/vanilla";
import type { MobileImage } from "../../../shared/chat-frames.ts";
import { ipcErrorMessage } from "../../asking/ipc-error.ts";
import {
  readImage,
  tooManyImagesMessage,
  validateImageFile,
  validateImageGroup,
} from "./images.ts";

export interface Message {
  readonly text: string;
  readonly images: readonly MobileImage[];
}

/** A message that is being written: in the message box, or once more in the queue. */
export interface ComposerDraft extends Message {
  readonly id: string;
  /** Files that are being read. A message that leaves takes them along. */
  readonly reading: readonly Promise<MobileImage>[];
  readonly imageProblem: string | null;
  readonly failure: string | null;
}

export type DraftStore = StoreApi<ComposerDraft>;

export const createDraft = (text = "", images: readonly MobileImage[] = []): DraftStore =>
  createStore<ComposerDraft>()(() => ({
    id: crypto.randomUUID(),
    text,
    images,
    reading: [],
    imageProblem: null,
    failure: null,
  }));

export const removeImage = (draft: DraftStore, removed: MobileImage): void =>
  draft.setState({
    images: draft.getState().images.filter((image) => image !== removed),
    imageProblem: null,
  });

export const joined = (first: Message, second: Message): Message => ({
  text: [first.text, second.text].filter(Boolean).join("\n\n"),
  images: [...first.images, ...second.images],
});

/** The message has left; what is written from now on is the next one. */
export const emptyDraft = (draft: DraftStore): void =>
  draft.setState({ text: "", images: [], reading: [], imageProblem: null });

/** Whether the draft holds something that may go out. */
export const isComplete = (draft: ComposerDraft, maxImages: number): boolean =>
  (draft.text.trim() !== "" || draft.images.length + draft.reading.length > 0) &&
  validateImageGroup(draft.images, maxImages) === null;

/** The message as it leaves. */
export const asSent = ({ text, images }: Message): Message => ({ text: text.trim(), images });

/**
 * Sends what the draft holds now. What the user writes or attaches meanwhile stays, whatever the
 * outcome. Answers whether there was nothing of that.
 */
export async function sendDraft(
  draft: DraftStore,
  send: (message: Message) => Promise<unknown>,
): Promise<boolean> {
  const sent = draft.getState();
  await send(asSent(sent));
  return draft.getState() === sent;
}

/** Adds files in their order. A file that can't be taken is explained and doesn't stop the others. */
export async function addImageFiles(
  draft: DraftStore,
  files: readonly File[],
  maxImages: number,
): Promise<void> {
  const explain = (imageProblem: string | null) => draft.setState({ imageProblem });
  explain(null);
  const begun: Promise<MobileImage>[] = [];
  // All at once: a message that leaves meanwhile takes each of them along.
  for (const file of files) {
    const problem = validateImageFile(file);
    if (problem) {
      explain(problem);
      continue;
    }
    const { images, reading } = draft.getState();
    if (images.length + reading.length >= maxImages) {
      explain(tooManyImagesMessage(maxImages));
      break;
    }
    const read = readImage(file);
    // One that fails before its turn is no error of the page.
    read.catch(() => {});
    draft.setState({ reading: [...reading, read] });
    begun.push(read);
  }
  for (const read of begun) {
    const added = await read.catch((failure) => ipcErrorMessage(failure));
    // The message may have left with it.
    if (!draft.getState().reading.includes(read)) continue;
    draft.setState((state) => ({ reading: state.reading.filter((other) => other !== read) }));
    if (typeof added === "string") explain(added);
    else add(draft, added, maxImages);
  }
}

function add(draft: DraftStore, image: MobileImage, maxImages: number): void {
  // Others may have been added while this one was read.
  const images = [...draft.getState().images, image];
  const imageProblem = validateImageGroup(images, maxImages);
  if (imageProblem) draft.setState({ imageProblem });
  else draft.setState({ images });
}
