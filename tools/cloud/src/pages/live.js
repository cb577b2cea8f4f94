const REFRESH_MS = 1000;

const watched = [];

export function element(tag, properties, ...children) {
  const made = Object.assign(document.createElement(tag), properties);
  made.append(...children);
  return made;
}

export const fill = (id, children) => document.getElementById(id).replaceChildren(...children);

/** Shows what an operator's route answers, and again only when that changes: a redraw costs the focus. */
export function watch(path, show) {
  let shown = "";
  const refresh = async () => {
    const text = await fetch(`operator${path}`).then(
      (answer) => answer.text(),
      () => null,
    );
    fill("offline", text === null ? ["The services don't answer."] : []);
    if (text === null || text === shown) return;
    shown = text;
    show(JSON.parse(text));
  };
  watched.push(refresh);
  setInterval(refresh, REFRESH_MS);
  refresh();
}

/** Gives the answer, or null after it has shown the refusal. */
export async function operate(method, path, fields = {}) {
  const { error, ...answer } = await fetch(`operator${path}`, {
    method,
    headers: { "content-type": "application/json" },
    body: JSON.stringify(fields),
  }).then(
    (response) => response.json(),
    () => ({ error: "no answer" }),
  );
  fill("refusal", error ? [`That didn't work: ${error.replaceAll("_", " ")}.`] : []);
  await Promise.all(watched.map((refresh) => refresh()));
  return error ? null : answer;
}
