/**
 * An immutable map whose last change stands beside the rest: a reply that grows with every frame
 * changes one entry over and over, and the thousands of others needn't be copied for it.
 */
class HotMap<V> implements ReadonlyMap<string, V> {
  readonly #rest: ReadonlyMap<string, V>;
  readonly #key: string;
  readonly #value: V;

  constructor(rest: ReadonlyMap<string, V>, key: string, value: V) {
    this.#rest = rest;
    this.#key = key;
    this.#value = value;
  }

  with(key: string, value: V): HotMap<V> {
    return new HotMap(key === this.#key ? this.#rest : new Map(this), key, value);
  }

  get size(): number {
    return this.#rest.size + (this.#rest.has(this.#key) ? 0 : 1);
  }

  get(key: string): V | undefined {
    return key === this.#key ? this.#value : this.#rest.get(key);
  }

  has(key: string): boolean {
    return key === this.#key || this.#rest.has(key);
  }

  *entries(): Generator<[string, V], undefined> {
    for (const [key, value] of this.#rest) yield [key, key === this.#key ? this.#value : value];
    if (!this.#rest.has(this.#key)) yield [this.#key, this.#value];
  }

  *keys(): Generator<string, undefined> {
    for (const [key] of this.entries()) yield key;
  }

  *values(): Generator<V, undefined> {
    for (const [, value] of this.entries()) yield value;
  }

  [Symbol.iterator](): Generator<[string, V], undefined> {
    return this.entries();
  }

  forEach(callback: (value: V, key: string, map: ReadonlyMap<string, V>) => void): void {
    for (const [key, value] of this.entries()) callback(value, key, this);
  }
}

/** A map with one entry set, in constant time while it is the same entry again and again. */
export function withEntry<V>(
  map: ReadonlyMap<string, V>,
  key: string,
  value: V,
): ReadonlyMap<string, V> {
  return map instanceof HotMap ? map.with(key, value) : new HotMap(map, key, value);
}

export function withoutEntry<V>(map: ReadonlyMap<string, V>, key: string): ReadonlyMap<string, V> {
  if (!map.has(key)) return map;
  const rest = new Map(map);
  rest.delete(key);
  return rest;
}
