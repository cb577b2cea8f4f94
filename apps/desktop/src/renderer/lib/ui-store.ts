import { useSyncExternalStore } from "react";
import { create } from "zustand";
import { persist } from "zustand/middleware";

interface UIStore {
  /** As the user chose it where there is room for it. */
  readonly sidebarCollapsed: boolean;
  /** Where there is none it is folded, until the user opens it there. */
  readonly sidebarOpenInNarrow: boolean;
  /** As the user chose it; a narrow window shows less and gives the rest back when it grows. */
  readonly sidebarWidth: number;
  readonly companionVisible: boolean;
  /** The crewlet whose character the companion shows. */
  readonly companionSelection: string;
  readonly composerReturnKeySends: boolean;
  toggleSidebar(): void;
  expandSidebar(): void;
  setSidebarWidth(width: number): void;
  setCompanionVisible(visible: boolean): void;
  setCompanionSelection(selection: string): void;
  setComposerReturnKeySends(value: boolean): void;
}

/** Wide enough for the undo toast, which lies over the sidebar's lower end. */
export const SIDEBAR_MIN_WIDTH = 240;
export const SIDEBAR_DEFAULT_WIDTH = 272;

export const sidebarMaxWidth = (windowWidth: number): number =>
  Math.max(SIDEBAR_MIN_WIDTH, Math.min(480, Math.round(windowWidth * 0.4)));

export const clampSidebarWidth = (width: number, maximum: number): number =>
  Math.min(Math.max(width, SIDEBAR_MIN_WIDTH), maximum);

/** With large text the smallest window would leave the message box a letter a line beside it. */
const isNarrow = (): boolean => matchMedia(NARROW).matches;
const NARROW = "(max-width: 30rem)";

/** What the user prefers, kept from one start of the page to the next. */
export const useUIStore = create<UIStore>()(
  persist(
    (set) => ({
      sidebarCollapsed: false,
      sidebarOpenInNarrow: false,
      sidebarWidth: SIDEBAR_DEFAULT_WIDTH,
      companionVisible: false,
      companionSelection: "office",
      composerReturnKeySends: true,
      toggleSidebar: () =>
        set(({ sidebarCollapsed, sidebarOpenInNarrow }) =>
          isNarrow()
            ? { sidebarOpenInNarrow: !sidebarOpenInNarrow }
            : { sidebarCollapsed: !sidebarCollapsed },
        ),
      expandSidebar: () =>
        set(isNarrow() ? { sidebarOpenInNarrow: true } : { sidebarCollapsed: false }),
      setSidebarWidth: (sidebarWidth) => set({ sidebarWidth }),
      setCompanionVisible: (companionVisible) => set({ companionVisible }),
      setCompanionSelection: (companionSelection) => set({ companionSelection }),
      setComposerReturnKeySends: (composerReturnKeySends) => set({ composerReturnKeySends }),
    }),
    { name: "orvanta.ui", partialize: ({ sidebarOpenInNarrow: _, ...kept }) => kept },
  ),
);

export function useSidebarCollapsed(): boolean {
  const narrow = useSyncExternalStore(onNarrowChange, isNarrow);
  return useUIStore((state) => (narrow ? !state.sidebarOpenInNarrow : state.sidebarCollapsed));
}

function onNarrowChange(changed: () => void): () => void {
  const change = () => {
    useUIStore.setState({ sidebarOpenInNarrow: false });
    changed();
  };
  const narrow = matchMedia(NARROW);
  narrow.addEventListener("change", change);
  return () => narrow.removeEventListener("change", change);
}

const ROOM_FOR_BOTH = 640;

/** Beside the screen that a link opens. In a zoomed window that needs all the room itself. */
export function expandSidebarBesideScreen(): void {
  if (innerWidth >= ROOM_FOR_BOTH) useUIStore.getState().expandSidebar();
}
