/**
 * Delivers messages in order, many in one go: the first at once, and those that follow it closely
 * after a pause. An urgent message takes along whatever waits before it, and starts no pause.
 */
export function createBatch<Message>(deliver: (messages: Message[]) => void, pauseMs: number) {
  let waiting: Message[] = [];
  let pause: NodeJS.Timeout | undefined;
  let flushing: NodeJS.Immediate | undefined;

  const flush = (urgent: boolean) => {
    flushing = undefined;
    const messages = waiting;
    waiting = [];
    pause = urgent ? undefined : setTimeout(endPause, pauseMs);
    deliver(messages);
  };
  const endPause = () => {
    pause = undefined;
    if (waiting.length > 0 && !flushing) flush(false);
  };

  return (message: Message, urgent: boolean) => {
    waiting.push(message);
    if (flushing || (pause && !urgent)) return;
    clearTimeout(pause);
    flushing = setImmediate(flush, urgent);
  };
}
