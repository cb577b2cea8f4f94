import { cx } from "./cx.ts";
import mark from "./orvanta-mark.svg";

/** A flock of four that flies in one direction. */
export function OrvantaMark({ size = 20, square = false }: { size?: number; square?: boolean }) {
  return (
    <img
      src={mark}
      alt="orvanta"
      width={size}
      height={size}
      draggable={false}
      className={cx("shrink-0 object-contain", !square && "rounded-[21.1%]")}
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
