/** Remembers the answer for each object for as long as the object lives. */
export function memoByIdentity<Key extends object, Answer>(
  derive: (key: Key) => Answer,
): (key: Key) => Answer {
  const answers = new WeakMap<Key, { readonly answer: Answer }>();
  return (key) => {
    const known = answers.get(key);
    if (known) return known.answer;
    const answer = derive(key);
    answers.set(key, { answer });
    return answer;
  };
}
