import { Checkbox } from '#studio/components/inputs/index.ts';
import { PropertyRow } from '#studio/components/inspector/index.ts';

interface CheckRowProps {
  label: string;
  /** Beside the box; a click on it counts too. */
  text: string;
  help: string;
  checked: boolean;
  onChange: (checked: boolean) => void;
}

export function CheckRow({ label, text, help, checked, onChange }: CheckRowProps) {
  return (
    <PropertyRow label={label} help={help}>
      <Checkbox checked={checked} onChange={onChange}>
        {text}
      </Checkbox>
    </PropertyRow>
  );
}
