import { ArrowLeft } from "lucide-react";
import type { ComponentProps, ReactNode } from "react";
import { Button } from "../../ui/button.tsx";
import { TextField } from "../../ui/field.tsx";

export type FormField<Form> = Pick<
  ComponentProps<"input">,
  "type" | "placeholder" | "inputMode"
> & {
  readonly field: keyof Form & string;
  readonly label: string;
};

/** A step with fields: in two columns where there is room, and its buttons below them. */
export function WizardForm<Form extends Record<string, string>>(props: {
  label: string;
  fields: readonly FormField<Form>[];
  form: Form;
  onEdit: (change: Record<string, string>) => void;
  onBack: () => void;
  onSubmit: () => void;
  children: ReactNode;
}) {
  const { form, onEdit } = props;
  return (
    <form
      aria-label={props.label}
      className="flex flex-col gap-3"
      onSubmit={(event) => {
        event.preventDefault();
        props.onSubmit();
      }}
    >
      <Button look="quiet" size="small" className="-ml-2 self-start" onClick={props.onBack}>
        <ArrowLeft />
        Back
      </Button>
      <div className="grid @sm:grid-cols-2 gap-3">
        {props.fields.map(({ field, ...input }, index) => (
          <TextField
            key={field}
            {...input}
            compact
            autoFocus={index === 0}
            autoComplete="off"
            spellCheck={false}
            value={form[field]}
            onChange={({ target }) => onEdit({ [field]: target.value })}
          />
        ))}
      </div>
      {props.children}
    </form>
  );
}
