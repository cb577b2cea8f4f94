import { IMAGE_MEDIA_TYPES, type MobileImage } from "../../../shared/chat-frames.ts";

const MAX_IMAGE_BYTES = 5 * 1024 * 1024;
const MAX_TOTAL_IMAGE_BYTES = 12 * 1024 * 1024;

/** What a file picker offers. */
export const ACCEPTED_IMAGES = IMAGE_MEDIA_TYPES.join();

const UNREADABLE_IMAGE = "Unable to read this image.";

/** Spreadsheets give a picture of their cells along with the text, which is what people mean. */
export const pastedFiles = (data: DataTransfer): File[] =>
  data.getData("text/plain").trim() && data.getData("text/html") ? [] : [...data.files];

/** A picture that was copied as a file brings its name or path along, which nobody means to write. */
export function isNameOf(files: readonly File[], text: string): boolean {
  if (files.length === 0) return false;
  // On Linux the browser writes the path without showing it to the page. An agent can use those of
  // other files.
  if (!text) return files.every((file) => !validateImageFile(file));
  const lines = text.trim().split(/\s*\n\s*/);
  const isName = (line: string) =>
    files.some(({ name }) => [name, encodeURIComponent(name)].some((end) => line.endsWith(end)));
  return lines.every(isName);
}

export const tooManyImagesMessage = (maxImages: number): string =>
  `Maximum ${maxImages} images per message.`;

/** Why a file can't be attached, or null. */
export function validateImageFile({ type, size }: Pick<File, "type" | "size">): string | null {
  if (!isImageType(type)) return "Unsupported image type. Use PNG, JPG, GIF, or WebP.";
  return size > MAX_IMAGE_BYTES ? "Image must be under 5MB." : null;
}

/** Why these images can't go out in one message, or null. */
export function validateImageGroup(
  images: readonly Pick<MobileImage, "data">[],
  maxImages: number,
): string | null {
  if (images.length > maxImages) return tooManyImagesMessage(maxImages);
  const total = images.reduce((sum, { data }) => sum + decodedSize(data), 0);
  return total > MAX_TOTAL_IMAGE_BYTES ? "Images must total 12 MiB or less." : null;
}

/** Reckoned from the text: decoding megabytes for every key press would be felt. */
function decodedSize(base64: string): number {
  const padding = base64.endsWith("==") ? 2 : base64.endsWith("=") ? 1 : 0;
  return (base64.length * 3) / 4 - padding;
}

export function readImage(file: File): Promise<MobileImage> {
  return new Promise((resolve, reject) => {
    const reader = new FileReader();
    const fail = () => reject(new Error(UNREADABLE_IMAGE));
    reader.onerror = fail;
    reader.onload = () => {
      const { result } = reader;
      if (typeof result !== "string" || !isImageType(file.type)) return fail();
      resolve({ mediaType: file.type, data: result.slice(result.indexOf(",") + 1) });
    };
    reader.readAsDataURL(file);
  });
}

const isImageType = (type: string): type is MobileImage["mediaType"] =>
  IMAGE_MEDIA_TYPES.some((accepted) => accepted === type);
