import { openPage } from "./browser-process.ts";
import { type BoxAnswer, type BoxContent, drawBox, overflow } from "./page/box.ts";
import { screen } from "./screen.ts";

export interface Box extends BoxContent {
  answer(answer: BoxAnswer): void;
}

/** The boxes that wait for an answer, oldest first. */
export const openBoxes = new Set<Box>();

const WIDTH = 480;
const HEIGHT = 220;
const ANSWER = "answerBox";

/**
 * Asks in a window of its own; the control socket may answer as well. Whatever ends the question
 * without a choice counts as the cancel button.
 */
export async function askBox(content: BoxContent, signal?: AbortSignal): Promise<BoxAnswer> {
  const { promise, resolve: answer } = Promise.withResolvers<BoxAnswer>();
  const cancel = () => answer({ button: content.cancelButton, text: "" });
  const box = { ...content, answer };
  openBoxes.add(box);
  if (signal?.aborted) cancel();
  signal?.addEventListener("abort", cancel, { once: true });

  const shown = showBox(content, answer, cancel);
  shown.catch(cancel);
  try {
    return await promise;
  } finally {
    openBoxes.delete(box);
    signal?.removeEventListener("abort", cancel);
    shown.then((page) => page.close()).catch(() => {});
  }
}

function centred() {
  const { x, y, width, height } = screen.getPrimaryDisplay().workArea;
  return {
    x: x + Math.max(0, Math.round((width - WIDTH) / 2)),
    y: y + Math.max(0, Math.round((height - HEIGHT) / 3)),
    width: WIDTH,
    height: HEIGHT,
  };
}

async function showBox(
  content: BoxContent,
  answer: (answer: BoxAnswer) => void,
  cancel: () => void,
) {
  const page = await openPage({
    show: true,
    title: content.title,
    background: "#161616",
    bounds: centred(),
  });
  const { session } = page;
  session.on("Runtime.bindingCalled", ({ payload }) => answer(JSON.parse(payload)));
  page.closed.then(cancel);
  await session.send("Runtime.enable");
  await session.send("Runtime.addBinding", { name: ANSWER });
  await session.send("Runtime.evaluate", {
    expression: `(${drawBox})(${JSON.stringify(content)}, ${JSON.stringify(ANSWER)})`,
  });
  // The system's own boxes grow with their text.
  const { result } = await session.send("Runtime.evaluate", { expression: `(${overflow})()` });
  if (result.value > 0) await page.setBounds({ height: HEIGHT + result.value });
  return page;
}
