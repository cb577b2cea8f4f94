export const UnreadDot = () => (
  <span className="block size-1.5 shrink-0 rounded-full bg-ink forced-colors:bg-[CanvasText]">
    <span className="sr-only">Unread</span>
  </span>
);
