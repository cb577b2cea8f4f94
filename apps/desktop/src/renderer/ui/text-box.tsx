import { type ComponentProps, useImperativeHandle, useLayoutEffect, useRef } from "react";

export type TextBoxProps = Omit<ComponentProps<"textarea">, "value" | "defaultValue"> & {
  value: string;
};

/**
 * A textarea that undoes what was typed in one go. Given a value, React would also write each letter
 * into the element's default value, after which the browser undoes the letters one by one.
 */
export function TextBox({ value, ref, ...rest }: TextBoxProps) {
  const box = useRef<HTMLTextAreaElement>(null);
  useLayoutEffect(() => {
    if (box.current && box.current.value !== value) box.current.value = value;
  });
  useImperativeHandle(ref, () => box.current as HTMLTextAreaElement, []);
  return <textarea ref={box} {...rest} />;
}
