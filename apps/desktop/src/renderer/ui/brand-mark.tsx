import mark from "./orvanta-mark.svg?raw";

const drawn = { __html: mark };

/**
 * A flock of four that flies in one direction. It is part of the page: as a picture of its own it
 * would cost each start 20 ms.
 */
export function OrvantaMark({ size }: { size: number }) {
  return (
    <span
      role="img"
      aria-label="orvanta"
      style={{ width: size, height: size }}
      className="pointer-events-none block shrink-0 overflow-hidden rounded-[21.1%]"
      // biome-ignore lint/security/noDangerouslySetInnerHtml: it comes with the application
      dangerouslySetInnerHTML={drawn}
    />
  );
}

export function OrvantaLogo() {
  return (
    <span className="flex select-none items-center gap-2">
      <OrvantaMark size={22} />
      <span aria-hidden="true" className="font-semibold text-[15px] tracking-tight">
        orvanta
      </span>
    </span>
  );
}
