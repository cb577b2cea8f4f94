/** Of what is dragged from the page itself: the browser gives a picture of it along as a file. */
const OWN = "application/x-orvanta-page";

/**
 * What is dropped must not replace the page. Text goes where text is written, and files into the file field
 * that their place names with `data-takes-files`, which shows that it will take them. Everywhere else the
 * pointer shows that nothing comes of it.
 */
export function mindDrops(page: Document): void {
  let waiting: HTMLInputElement | null = null;

  page.addEventListener("dragstart", ({ dataTransfer }) => dataTransfer?.setData(OWN, OWN));
  for (const type of ["dragover", "dragleave", "drop"] as const) {
    page.addEventListener(type, (event) => {
      const { target, dataTransfer } = event;
      if (!(target instanceof Element) || !dataTransfer) return;
      const hasFiles = dataTransfer.types.includes("Files");
      const isOwn = dataTransfer.types.includes(OWN);
      const field = hasFiles && !isOwn ? fileFieldAround(target) : null;
      waiting?.removeAttribute("data-waits");
      waiting = type === "dragover" ? field : null;
      waiting?.setAttribute("data-waits", "");
      if (type === "dragleave") return;

      const isWelcome = hasFiles ? field !== null : target.matches(":read-write");
      if (hasFiles || !isWelcome) event.preventDefault();
      if (!isWelcome) dataTransfer.dropEffect = "none";
      if (type === "drop" && field) {
        field.files = dataTransfer.files;
        field.dispatchEvent(new Event("change", { bubbles: true }));
      }
    });
  }
}

function fileFieldAround(place: Element): HTMLInputElement | null {
  const id = place.closest("[data-takes-files]")?.getAttribute("data-takes-files");
  return id ? place.ownerDocument.querySelector(`[id="${id}"]:enabled`) : null;
}
