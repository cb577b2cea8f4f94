/**
 * Reads and changes of one thing overlap, and answers come in any order. An answer may be shown
 * unless a newer one has been, or something was changed that it can't know of.
 */
export interface Latest {
  /** To be called as a read begins. */
  begin(): Reading;
  /** Something has changed: no read that has begun may be shown any more. */
  outdate(): void;
}

interface Reading {
  /** Asked once, with the answer at hand. */
  isNews(): boolean;
  /** No other read has begun since. */
  isLast(): boolean;
}

export function createLatest(): Latest {
  let begun = 0;
  let shown = 0;
  return {
    begin() {
      begun += 1;
      const own = begun;
      return {
        isNews() {
          const isNews = own > shown;
          if (isNews) shown = own;
          return isNews;
        },
        isLast: () => own === begun,
      };
    },
    outdate() {
      shown = begun;
    },
  };
}

/** For many things, each told apart by its name. */
export function createLatestByName(): (name: string) => Latest {
  const all = new Map<string, Latest>();
  return (name) => {
    const latest = all.get(name) ?? createLatest();
    all.set(name, latest);
    return latest;
  };
}
