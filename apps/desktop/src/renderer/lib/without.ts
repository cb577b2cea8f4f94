/** A record without one of its keys; the very same record when it doesn't have the key. */
export function withoutKey<T extends Readonly<Record<string, unknown>>>(record: T, key: string): T {
  if (!Object.hasOwn(record, key)) return record;
  const { [key]: _, ...rest } = record;
  return rest as T;
}

/** A set without one member, or the very same one. */
export const withoutMember = <T>(set: ReadonlySet<T>, member: T): ReadonlySet<T> =>
  set.has(member) ? set.difference(new Set([member])) : set;
